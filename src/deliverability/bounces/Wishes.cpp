/*
 * Judges what somebody wrote back: whether he wants no more mails, just says thanks, orders
 * something, or has to be read by a person. The patterns for English, German, French and Spanish
 * come first; some must fit a whole sentence, others are searched for anywhere, and IsAnyOf brings
 * a text into the form that they expect. Helpers take away greetings, names and the sentence that
 * the unsubscribing link writes. WordsToJudge puts a short text together, with marks by which
 * RefusesMessages and IsWishAlone cut it again.
 */
#include "deliverability/bounces/Wishes.h"
#include "deliverability/bounces/MailAddresses.h"
#include "engine/regex/RegExpr.h"
#include "shared/Charsets.h"
#include "shared/Emails.h"
#include "shared/Loc.h"
#include "shared/Strings.h"
#include <algorithm>
#include <array>
#include <initializer_list>
#include <span>
#include <unordered_map>
#include <vector>

namespace {

// WordsToJudge puts it in and RefusesMessages searches for it, to leave out what follows: both
// depend on these very signs. FirstCharacters ends shortened text with the same dots.
constexpr std::string_view QuoteMark = "... "; // before words that may be of the answered mail

// All patterns are matched with small letters.

const std::string
    salutation = "(hello|hi|dear|hallo|guten (tag|morgen|abend)|liebe[rs]?|sehr geehrte[rs]?|bonjour|bonsoir|hola|"
                 "buenos días|buenas tardes|estimad[oa]s?)",
    greeting = "(" + salutation + "( [^ ,.!?:]+)?( [^ ,.!?:]+)?( [^ ,.!?:]+)?)",
    thanks = "(many thanks|thank(s| you)( very much| a lot| in advance)?|please|(vielen |herzlichen |besten )?dank(e)?"
             "( ihnen| schön| im voraus)?|bitte|merci( d'avance| par avance| beaucoup)?|"
             "s'il (vous|te) pla(i|î)t|svp|(muchas )?gracias|por favor)",
    closing = "((mit )?(viele|liebe|beste|schöne|freundliche|herzliche)n? gr(ü|ue)(ß|ss)en?|mfg|lg|vg|"
              "((best|kind|warm) )?regards|(best|kind) wishes|best|cheers|(yours )?sincerely|(bien )?cordialement|"
              "(avec mes )?(meilleures |sincères )?salutations|bonne journée|(un )?(cordial |cordiales )?saludos?|"
              "atentamente)",
    program = "((sent|gesendet|envoyé|enviado) (from|by|with|von|mit|de|depuis|desde|con) .*|von mein.* gesendet|"
              "this (message|e-?mail) was automatically generated.*|"
              "(get|télécharge[rz]|obtener) outlook .*|outlook für .*)";

// Up to three words may follow the salutation as a name: "hallo herr doktor klein," fits. The
// strings must stay above the expressions built from them, since objects of one file are
// initialized in the order in which they stand.
const TRegExpr Greeting("^" + greeting + "[,:!.]?$");
const TRegExpr Closing("^" + closing + "[ ,!.]*$");
/// A line beside what he wants.
const TRegExpr Aside("^(" + greeting + "[,:!.]?|(" + thanks + "|" + closing + ")[ ,!.]*|" + program + ")$");

/// Between signs, each for itself: whoever adds one other word is read by a person.
const TRegExpr Thanks = [] {
  // The praises stand in the order English, German, French, Spanish, and the number given to
  // `about` below picks one of them.
  const std::string praise[] = {"(very |really |so )?(nice|great|lovely|beautiful|wonderful|interesting)",
                                "(sehr |so |wirklich )?(schön|toll|super|nett|interessant|wunderbar)(e[nrs]?)?",
                                "(très |si )?(beau|belle|beaux|belles|jolie?s?|bonne?s?|super|intéressante?s?)",
                                "(muy |tan )?(bonit|buen|interesant|estupend)[aeo]s?"};
  const std::string mail = "(newsletter|e-?mail|mail|message|news|info|information|nachricht|lettre|nouvelles|courriel|"
                           "mensaje|correo|boletín|noticias)s?";
  // This part may be missing, but if something follows the thanks, it must name a mail: "thanks
  // for the lovely newsletter" fits, "thanks for the tickets" doesn't.
  const auto about = [&](const std::string &for_, int language) {
    return "( " + for_ + "( " + praise[language] + ")? " + mail + "( " + praise[language] + ")?)?";
  };
  return TRegExpr("^(((many thanks|thank you|thanks)( so much| very much| a lot)?" + about("for (the|your|this)", 0) +
                  "|((vielen|herzlichen|besten|lieben) dank|danke)( schön| sehr)?" +
                  about("für (den|die|das|ihren?|euren?|eure)", 1) + "|(un grand )?merci( beaucoup| bien)?" +
                  about("pour (la|le|les|cette|ce|votre|vos)", 2) + "|(muchas |mil )?gracias" +
                  about("por (la|el|las|los|este|esta|su|sus)", 3) + ")|" + praise[0] + "|" + praise[1] + "|" +
                  praise[2] + "|" + praise[3] + ")$");
}();
const TRegExpr
    Politeness("^((hello|hi|dear|hallo|guten (tag|morgen|abend)|liebe[rs]?|bonjour|bonsoir|hola|buenos días)|" +
               closing +
               "|(sent from|gesendet von|von meinem|envoyé de|enviado desde)( my| mon| meinem| mi)? "
               "(iphone|ipad|android|samsung|galaxy)( gesendet)?)$");

// Puts each phrase between what may politely surround it and ties it to both ends of the text, so
// that one foreign word makes it fail. "hi, please unsubscribe me, thanks" is read as "hi, ",
// "please ", the phrase, and ", thanks".
std::vector<TRegExpr> WholeSentences(std::span<const std::string> asked) {
  const std::string begin = "^(" + greeting + "[,:!.] ?|" + salutation +
                            " )?"               // else "please never" were a name
                            "(((no|nein|non),|" // "no quiero darme de baja" is the contrary
                            "(no thanks|no thank you|nein danke|non merci|no gracias|"
                            "please|kindly|could you|can you|would you|bitte|merci de|veuillez|"
                            "pouvez-vous|pourriez-vous|por favor),?) )*",
                    end = "([ .,!]+(" + thanks + "|" + closing + "))*[ .,!]*$";
  std::vector<TRegExpr> sentences;
  // The brackets are needed because some phrases are lists like "stop|unsubscribe|baja": without
  // them the beginning would belong to the first word and the end to the last.
  for (const std::string &words : asked) sentences.emplace_back(begin + "(" + words + ")" + end);
  return sentences;
}

/// What means nothing else when nothing else is said.
const std::vector<TRegExpr> Wishes = [] {
  // Who names what he wants to leave must name a list or newsletter: "remove me from your mailing
  // list" fits, "remove me from the trip" doesn't. WantsNoMore answers Certain by these phrases
  // alone, so a loose one weighs more here than in the lists below.
  const std::string wishes[] = {
      "(unsubscribe|se désinscrire|désinscription|abmelden|abmeldung|darse de baja|baja|stop)", // as our links write it
      "(remove|unsubscribe|delete|strike) (me|us)",
      "(remove|unsubscribe|delete|strike|take) (me|us|(my|our|this) (e-?mail )?(address|e-?mail)) (from|off|off of) "
      "(your|the|this) ((e-?mail|mail|mailing|distribution|news|newsletter|contact|address) )?(lists?|newsletters?)",
      "melden sie (mich|uns) (bitte )?ab",
      "(nehmen|streichen|löschen|entfernen|tragen) sie (mich|uns|meine adresse) (bitte )?(aus|von) "
      "(dem|der|ihrem|ihrer) ((e-?mail-?|mail|mailing-?|newsletter-?|adress)?(verteiler|liste))( aus)?",
      "((me|nous) (désinscrire|désabonner|retirer|supprimer|enlever|rayer)|"
      "(désinscrivez|désabonnez|retirez|supprimez|enlevez|rayez)-(moi|nous))"
      "( de (votre|vos|cette|la) (listes?|newsletters?|lettres?|infolettres?|bulletins?)"
      "( de diffusion| d'envoi| d'informations?)?)?",
      "((quiero|quisiera|deseo|quería|querría|me gustaría) )?"
      "((darme|denme|deme|dadme|dame) de baja|(elimínen|eliminen|bórren|borren|quíten|quiten)me)"
      "( (de|en|del) ?(su|sus|la|esta|este|el|vuestro)? ?(listas?|newsletters?|boletín|boletin(es)?)"
      "( de correo| de distribución| de noticias)?)?"};
  return WholeSentences(wishes);
}();

/// These speak of messages, and of nothing that a customer may have ordered.
const std::vector<TRegExpr> Refusals = [] {
  // Where a phrase could be about anything, one of these words is required: "i don't want any more
  // emails" fits, while "i don't want this" is left to ShortRefusals. Behind verbs of writing, as
  // in "stop sending", it may be missing.
  const std::string mails = "(e-?mails?|mails?|newsletters?|messages?|nachrichten|werbung|werbemails|courriels?|"
                            "publicités?|pubs?|offres?|promotions?|ofertas?|promociones|angebote|correos?( "
                            "electrónicos?)?|mensajes|boletin(es)?|boletín|publicidad|"
                            "advertising|ads|spam)";
  const std::string refusals[] = {
      "stop|unsubscribe|baja",
      "(stop|quit) (sending|writing|e-?mailing|contacting|spamming)( to)?( me| us)?( all| any| more| these| your)*( " +
          mails + ")?",
      "(do not|don't|never) (send|write|e-?mail|contact)( to)?( me| us)?( any| more| these| your)*( " + mails +
          ")?( again| any ?more| any longer)?",
      "i (do not|don't|no longer) (want|wish|like)( to receive| to get)?( any| more| further| of| these| your| "
      "this)* " +
          mails + "( any ?more| any longer)?( from you)?",
      "(no more|enough)( of| these| your)* " + mails,
      "melden sie (mich|uns)( bitte)? (vom|(von|aus) (ihrem|eurem|diesem|dem)) (newsletter|verteiler) ab",
      "(schicken|senden|schreiben|schickt|sendet|schreibt)( sie)? (mir|uns)( bitte)? "
      "(nicht|nichts|keine[nr]?( weiteren?| solchen?)? " +
          mails + ")( mehr)?",
      "((ich|wir) (möchten?|wollen|will|wünschen?) )?(bitte )?keine[nr]?( weiteren?| solchen?| ihrer)* " + mails +
          "( mehr)?( von (ihnen|euch)| an (mich|uns))?( bekommen| erhalten| haben)?",
      "hör(en sie|t)( bitte)? auf,? (mir|uns)( " + mails + ")? zu (schreiben|schicken|senden)",
      "(arrête[rz]|cesse[rz]) (de m'|de nous |de me )(écrire|envoyer)( des| vos| ces| tous)*( " + mails + ")?",
      "ne (m'|nous )(écrivez|envoyez|contactez) plus( rien| de| vos| ces)*( " + mails + ")?",
      "je ne (veux|souhaite|désire) plus( recevoir| de| vos| ces| aucun)* " + mails + "( de votre part)?",
      "plus de " + mails,
      "(dejad|dejen|dejes?|deja|parad|paren) (ya )?de (escribir|enviar|mandar)(me|nos)( más| estos| sus| tantos)*( " +
          mails + ")?",
      "no (quiero|deseo|queremos)( recibir| más| sus| estos| vuestros)* " + mails + "( suyos| vuestros| de ustedes)?",
      "no (me|nos) (env(i|í)(éis|en|e|es)|mand(éis|en|e|es)|escrib(áis|an|a|as))( más)?( " + mails +
          "| esto| estas cosas| nada)?( más)?",
      "(borrad|borren|borre|borra|eliminad|eliminen|elimine|elimina|quitad|quiten|quite|quita) (mi|nuestra) "
      "(dirección|correo|e-?mail)( .*)?",
      "take (me|us) off|(delete|remove|erase) (my|our) (e-?mail )?(address|e-?mail)( .*)?",
      "(löschen sie|lösch(t|en)?|streichen sie|streicht|entfernen sie|entfernt) (bitte )?(meine|unsere) "
      "(e-?mail-?)?adresse( .*)?",
      "(supprimez|effacez|retirez|enlevez) (mon|notre) adresse( .*)?",
      "basta( ya)? de( tantos| estos)? " + mails,
      "(borrad|quitad|sacad|eliminad|borren|bórren|quiten|quíten|saquen|sáquen|dad|den)(me|nos)"
      "( de| aquí| baja| la| su| vuestra| esta| lista| correo)*",
      "cancel(ad|en|e) (mi|la) suscripción"};
  return WholeSentences(refusals);
}();

/// Plain answers to a newsletter; in other texts they may refuse anything.
const std::vector<TRegExpr> ShortRefusals = [] {
  // Some end in ".*" and take whatever follows, as in "no thanks, we are away then". They are used
  // through RefusesShortly; SoundsLikeNo, and with it NotesNo, goes without them.
  const std::string refusals[] = {
      "no,? (thanks|thank you).*",
      "(no|not|nothing|never|not any)( any)? ?(more|again|further)( of (it|them|this|that|these|those))?",
      "((no|not)( thanks)?,? )?not (for (me|us)|needed|wanted)|no (need|interest)( .*)?|(that's |that is )?enough",
      "(i|we)('d| would) rather not( .*)?",
      "(i|we) (do not|don't) (need|want) (it|this|that|these|those|them|any|anything)( any ?more)?",
      "(leave|count|keep|cross) (me|us) (out|off)( .*)?",
      "nein,? (vielen |besten )?danke?.*",
      "(nichts?|nie|niemals|nimmer)( mehr| wieder| weiteres)?( davon)?( (zu)?(schicken|senden|schreiben))?",
      "(löschen|(mich )?(raus|rausnehmen|weg))|kein(en)? (weiteren? )?(bedarf|interesse)( .*)?",
      "(ich|wir) (brauchen?|will|wollen|möchten?|benötigen?) (das|so ?was|so etwas|dies|es|davon)( alles)? "
      "(nicht|nichts)( mehr)?",
      "((es|das|mir) )?reicht( es)?( mir)?( jetzt)?|genug( davon)?|schluss( damit| jetzt)?",
      "non,? merci.*|sans façon|pas (pour (moi|nous)|besoin)( .*)?",
      "(ça|cela) suffit( .*)?|assez|c'est assez|(plus )?(jamais|rien)( plus)?( .*)?",
      "no,? (muchas )?gracias.*",
      "(no|nada|nunca|ya no|ni uno)( más)?|(ya )?(basta|vale)( ya)?|no (me|nos) (hace falta|interesan?)( .*)?",
      "no (lo|los|las|la) (necesito|quiero|queremos)( más)?|no (necesito|quiero|queremos) (nada|esto)( más)?"};
  return WholeSentences(refusals);
}();

/// In an order, or beside the name of a newsletter, these may mean an end of all.
const TRegExpr Ending(
    "(^|[ ,])(no|non|nein|not|[a-z]+n't|never|nothing|none|enough|too "
    "(much|many|often)|stop|end|quit|without|less|fewer|why|"
    "peace|(me|us) (off|out|alone|be|go)|kein[a-z]*|nichts?|nie|niemals|genug|reicht|weniger|zu (viele?|oft)|raus|weg|"
    "ruhe|frieden|schluss|warum|wieso|weshalb|pas|plus|rien|jamais|assez|trop|moins|paix|pourquoi|nada|nunca|basta|"
    "demasiad[a-z]+|menos|paz|por qué|sin|"
    "off|removed?|cancel(led)?|drop|discontinue|get rid|unsubscribed?|delete|take (me|us)|"
    "(he)?rausnehmen|austragen|streichen|löschen|abbestellen|entfernen|"
    "retirer|supprimer|enlever|désabonner|désinscrire|annuler|"
    "quitar(me|nos)?|borrar(me|nos)?|eliminar(me|nos)?|cancelar|sacar(me|nos)?)([ ,]|$)");
// For Orders a word of Order is enough, but an Amount counts just together with Asking: "two
// tickets please" is an order, "12 Long Street" isn't.
const TRegExpr Order("(^| )(order|book|reserv|bestell|buchen|command|réserv|pedir|pedido|encarg)"),
    Amount("[0-9]|(^| )(two|three|four|five|six|eight|ten|twelve|zwei|drei|vier|fünf|sechs|acht|zehn|zwölf|"
           "deux|trois|quatre|cinq|six|dix|douze|dos|tres|cuatro|cinco|seis|diez|doce) "),
    Asking("please|like|take|want|need|come|bitte|gern|hätte|möchte|nehme|kommen|svp|s'il (vous|te)|prend|voudr|"
           "viendr|veux|por favor|quiero|quisiera|queremos|vendremos|gracias");

/// He is away, or his mail program writes for him.
const TRegExpr Away("out of (the )?office|abwesen|nicht im (büro|haus)|im urlaub|auto-?(matic )?reply|automatische "
                    "(antwort|nachricht)|réponse automatique|respuesta automática|absen(t|ce)|en (congés?|vacances)|"
                    "de vacaciones|fuera de la oficina|on (holiday|vacation|leave) ");
const TRegExpr AnswerSubject("^(.*\\] *)?(re|aw|antw|antwort|rép|réf|rv|sv)( ?\\[[0-9]+\\])? ?:");

// Narrower than OfMails below: a plain "mail" or "message" isn't enough, as it may be one between
// people.
const TRegExpr OfMessages("newsletter|mailing|verteiler|mail list|diffusion|lista de correo|bolet(í|i)n");

const TRegExpr
    OfMails("newsletter|e-?mail|mails?([ ,]|$)|mailing|messages|subscription|nachrichten|verteiler|werbung|courriel|"
            "lettre|diffusion|abonnement|publicité|correos?|mensajes|bolet(í|i)n|publicidad|suscripción");
/// He misses them, wants to go on, or wants them another way; or the footer of his own company tells how to leave it.
const TRegExpr Wanted(
    "(not|n't|never) (stop|remove|unsubscribe|cancel|delete|take|strike|get|receive|got)|(i|we) (no longer|never) "
    "(get|got|receive)|than |only|but |instead|about|address|english|why|too many|"
    "nicht [^,]*(abbestell|abmeld|streich|lösch|entfern)|(^| )(bekomme|erhalte|bekam|erhielt|als|nur|sondern|aber|über|"
    "auf (deutsch|englisch)|warum|wieso)([ ,]|$)|adresse|"
    "(ne|pas) (me |nous |m')?(désabonn|désinscri|retir|supprim|enlev)|reçois|reçu|recevons|seulement|mais "
    "|sauf|pourquoi|"
    "no (quiero |deseo )?(me |nos )?(dar|den|borr|elimin|quit|cancel)|recib(o|imos|í)([ "
    ",]|$)|llega|solo|sólo|sino|pero |"
    "dirección|por qué|"
    "(^| )(if|wenn|falls|sofern|sollten|si) |^(to|zum|um|pour|para) |clic|klick|cliqu|darse de|vous dés|sich ab");

// One expression for each language, searched for anywhere. Some words need a sign behind them, so
// the callers add a blank: "please stop" is found as "please stop ".
const TRegExpr NoMoreWords[] = {
    TRegExpr(
        "unsub|opt[- ]out|leave me alone|not interested|(^| )(stop|remove|cease|enough)[ .!]|off this list|too many|"
        "(remove|delete|strike|take) (me|us|my|our|this (e-?mail|address)|[^ ]+@)|"
        "cancel[a-z]* (my|the|this) (subscri|news)|"
        "(not|n't|longer) (want|wish|like) (to (receive|get|be)|any|your|these|this)|"
        "(do not|don't|never) (send|e-?mail|contact|write)|"
        "(no|any) ?more (of )?(these |this |your )?(e-?mail|mail|news|messages)|"
        "(withdraw|revoke)[a-z]* .*consent|object to|direct marketing|gdpr|data protection|"
        "(delete|erase|remove) [a-z ]*(my|personal) [a-z ]*data|no longer|never (signed|subscribed|asked)|"
        "passed away|deceased|(do not|don't|never) (write|contact|mail)"),
    TRegExpr("abmeld|abgemeld|abbestell|austragen|ausgetragen|nur (per|mit der) post|verteiler|kein interesse|hör(en "
             "sie|t|e)? ([a-z]+ )?auf|in ruhe|will .*nicht "
             "mehr|(mich|uns) (bitte )?(ab|aus)|bitte nicht mehr|"
             "(lösch|entfern|streich|meld)[a-z]* (sie )?(bitte )?(mich|uns|meine)|"
             "(mich|uns|adresse|daten) (bitte )?(lösch|entfern|streich)|(von|aus) (der|ihrer|eurer) liste|"
             "keine?[nr]? (weitere[nr]? )?(e-?mail|mail|newsletter|nachricht|werbung|post)|"
             "(mails?|newsletter|nachrichten|werbung|post) mehr|"
             "kündig[a-z]* [^.]*newsletter|bestellen? [^.]*newsletter[^.]* ab([ ,]|$)|"
             "nicht (mehr|länger)|verstorben|"
             "widerruf|widersprech|widerspruch|einwilligung|dsgvo|werbezweck|direktwerbung|"
             "(lösch|entfern)[^.]* meine[rn]? [^.]*daten"),
    TRegExpr("désinscri|désabo|pas intéressé|(^| )arrête|tranquille|plus (recevoir|d(e "
             "|')(e-?mail|mail|message|newsletter|courriel))|"
             "ne plus (m'|être|envoyer)|ne m'[a-zé]+ plus|(retir|supprim|enlev)[a-zé]*[- ](moi|nous|mon|mes) |"
             "(me|nous) (retirer|supprimer|enlever|rayer)|de (la|votre|vos) listes?|"
             "(^| )(de )?ne plus |(ne |n')(me |nous |lui |leur |m'|l')?[a-zéèê]+ plus|plus rien|"
             "plus (être )?(contact|sollicit|démarch)|m'intéresse (pas|plus)|(^| )cesse[rz]?[ .!]|"
             "(m'|nous |l'|le |la )(enlever|effacer|ôter|retirer|supprimer|rayer)|"
             "(retir|supprim|enlev|effac|ray|radi)[a-zé]*[- ](moi|nous|mon|ma|mes|le|la|lui|cette) |pas recevoir|décéd|"
             "(m'|nous )oppose|rgpd|prospection|retir[^.]* consentement|(supprim|effac)[^.]* mes [^.]*données"),
    TRegExpr("(dar|darme|darse|denme|deme|dadme) de baja|recibir más|(no "
             "(quiero|quiere|quieren|deseo|desea|desean)|dejar de) recibir|"
             "no (me |nos |les? )?(vuelv[a-zé]* a )?(env(í|i)|mand|escrib|remit)[a-záéíó]+|más "
             "publicidad|(dejad|dejen?|dejara(i)?s|parad|paren|basta)[ .!]|no "
             "quiero más|"
             "s(á|a)(came|quenme|queme)|cancelar (la |mi )?suscripción|no (volver a )?escribirme|no más "
             "(correo|mensaje|mail|e-?mail)|no me interesa|"
             "(elimin|elimín|borr|bórr|quit|quít)[a-z]*(me| mi| mis) |(^| )baja[ .!]|"
             "no (me|nos|le|les) [a-záéíó]+ más|fallec|revoco|me opongo|rgpd|(borr|elimin|suprim)[^.]* mis datos")};

// In the first one, the no and the newsletter must stand in one clause, as no comma or full stop
// may come between: "no calls, only mail" doesn't fit, "no calls and no mail" does.
const TRegExpr NotedNo[] = {
    TRegExpr(
        "(^|[^a-z])(no|not|n't|never|non|pas|plus|jamais|sans|sin|nunca|kein[a-z]*|nicht|nie|ohne|refus[a-zé]*|declin["
        "a-z]*|"
        "rechaz[a-z]*|abgelehnt|lehnt|oppos[a-zé]*|stop) [^.,;()]*(newsletter|infolettre|rundbrief|bolet(í|i)n|mail|"
        "courriel|correo|publicit|publicidad|werb|advert|marketing|promo|spam)"),
    TRegExpr("sa(id|ys) no|dit non|(sagt|hat) nein|nein gesagt|(dijo|dice|ha dicho)( que)? no|"
             "nicht (mehr )?(anschreib|anmail|kontakt|schreib|gew(ü|ue)nscht|erw(ü|ue)nscht)|"
             "(ne pas|ne plus) (contact|(é|e)cri|sollicit|relanc)|no (contact|escrib|molest)|"
             "(don't|do not|never) (contact|disturb|write)|"
             "(newsletter|infolettre|rundbrief|bolet(í|i)n|mail|mailing|werbung|publicit(é|e)|publicidad)s? ?[:=] ?"
             "(no|non|nein)([ .,;)]|$)"),
    TRegExpr("(^|[^a-z])(died|dead|gestorben|tot|morte?|muert[oa]|fallecid[oa]|difunt[oa])([^a-z]|$)|†")};

/// Parts of words in small letters; letters with accents are compared as they are.
class TWordParts {
public:
  // Views are kept, not copies: the text of the parts must outlive the object, as literals do. No
  // part may be empty, for its first byte chooses the list, and that byte must not be a capital,
  // because bytes of the text are made small before the lookup.
  TWordParts(std::initializer_list<std::string_view> parts) {
    for (const std::string_view part : parts) byFirst_[static_cast<unsigned char>(part[0])].push_back(part);
  }
  bool AreIn(std::string_view text) const {
    // At each place just the parts that begin with the byte there are compared. Near the end of
    // the text the piece is shorter than the part, and `equal` fails by the length.
    for (size_t at = 0; at < text.size(); ++at)
      for (const std::string_view part : byFirst_[static_cast<unsigned char>(Small(text[at]))])
        if (std::ranges::equal(text.substr(at, part.size()), part, {}, Small)) return true;
    return false;
  }

private:
  // Bytes of letters with accents pass unchanged. So "DÉCÉDÉ" is found through the spelling
  // "dÉcÉd" in Ended, while "sinscri" finds both "désinscrit" and "DÉSINSCRIT".
  static char Small(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }
  std::array<std::vector<std::string_view>, 256> byFirst_;
};

/// Whatever else stands there.
const TWordParts Ended{"unsubscri",     "opt-out",     "opt out",      "optout",     "opted out", "abgemeldet",
                       "abmeldung",     "abbestellt",  "ausgetragen",  "sinscri",    "sabonn",    "de baja",
                       "widersprochen", "widerspruch", "robinsonlist", "werbesperr", "werbeverb", "verstorb",
                       "deceased",      "passed away", "fallecid",     "décéd",      "dÉcÉd",     "decede"};
/// One of these is in all words that refuse messages; looking for them takes a hundredth of the time.
const TWordParts OfRefusals{
    "mail",      "newsl",   "lettre",  "rundbr",  "bolet",   "courriel", "correo", "publici", "werb",    "adverti",
    "marketing", "promo",   "spam",    "messag",  "nachri",  "mensaje",  "offre",  "oferta",  "angebot", "pubs",
    " pub",      " ads",    "verteil", "diffus",  "abonn",   "subscr",   "suscri", "stop",    "baja",    "contact",
    "kontakt",   "schreib", "write",   "crire",   "crive",   "escrib",   "send",   "envi",    "envoy",   "mand",
    "schick",    "adress",  "address", "direcci", "disturb", "sollici",  "relanc", "molest",  "no by",   "said no",
    "says no",   "dit non", "nein",    "que no",  "list",    "take me",  "quita",  "quite",   "borra"};

bool IsAnyOf(const std::string &words, std::span<const TRegExpr> expressions) {
  // This lets the patterns do with small letters, blanks and the straight apostrophe:
  // "Don’t\nsend" is searched as "don't send".
  const std::string said = Replace(Replace(LowerText(words), "\n", " "), "’", "'");
  return std::ranges::any_of(expressions, [&](const TRegExpr &expression) { return expression.Matches(said); });
}

std::string SubjectOf(const TReturnedMailResult &mail) { return Trim(DecodeMixed(mail.Subject)); }

/// Mail programs put "Re:", "[EXTERN] AW:" or the like before the company's.
std::string OwnSubject(const TReturnedMailResult &mail) {
  // A colon anywhere makes the subject count as not his, even in "Question: tickets"; the result
  // is then empty, as if there were none.
  const std::string subject = SubjectOf(mail);
  return subject.find(':') == subject.npos ? subject : "";
}

/// "Emil Klein" below the words of emil.klein@c.example.
bool IsNameOf(const std::string &line, const TReturnedMailResult &mail) {
  // The name and the part before "@" make one string, and each word of the line must be found
  // somewhere in it. An empty line has no words and so counts as a name, which makes OnlyWish drop
  // it.
  const std::string known = FoldText(mail.WriterName + " " + mail.Writer.substr(0, mail.Writer.find('@')));
  const std::vector<std::string> names = ParseTokens(FoldText(line), " .,");
  // A refusal can hide in a name, so a single word that may mean an end isn't taken for one.
  if (names.size() == 1 && IsAnyOf(TrimRightChars(line, ".!"), {&Ending, 1})) return false; // "No", of Bruno
  return std::ranges::all_of(names, [&](const std::string &name) { return known.find(name) != known.npos; });
}

/// What the link that unsubscribes writes into a mail, as places in the words, and whom it names.
struct TUnsubscribeSentence {
  // Places in bytes, End behind the last sign; they mean nothing while Named is empty.
  size_t Begin = 0, End = 0;
  std::string Named; // empty without one
};

TUnsubscribeSentence UnsubscribeSentence(const std::string &words) {
  static const std::vector<std::string> begins = [] { // the message may have left in another language than today's
    std::vector<std::string> sentences;
    for (const std::string_view language : Languages) {
      const std::string sentence = LocIn(language, "qsUSBMailtoBody");
      sentences.push_back(sentence.substr(0, sentence.find("{email}")));
    }
    return sentences;
  }();
  // One sign takes the place of one, so what is found in `text` stands at the same place in
  // `words`; OnlyWish cuts by these places.
  const std::string text = Replace(words, "\n", " "); // mail programs break lines
  for (const std::string &begin : begins) {
    // An empty beginning would be found at 0 in any text, so it is passed over.
    const size_t at = begin.empty() ? text.npos : text.find(begin);
    if (at == text.npos) continue;
    const std::string rest = text.substr(at + begin.size()), named = AddressWithin(rest);
    if (named.empty()) continue;
    size_t end = rest.find(named) + named.size();
    const size_t proof = rest.find_first_not_of(" .", end);
    if (proof != rest.npos && rest[proof] == '(') end = std::min(rest.find(')', proof), rest.size() - 1) + 1;
    while (end < rest.size() && rest[end] == '.') ++end;
    return {at, at + begin.size() + end, named};
  }
  return {};
}

/// Without greeting, thanks, his name, and what programs add.
std::string OnlyWish(const TReturnedMailResult &mail) {
  const TUnsubscribeSentence ours = UnsubscribeSentence(mail.Words);
  std::string words = mail.Words, wish;
  // The sentence gives way to a line break, so that words right before and behind it become lines
  // of their own, each checked for greetings and names.
  if (!ours.Named.empty()) words.replace(ours.Begin, ours.End - ours.Begin, "\n");
  // "Hi Eva,", "unsubscribe", "many thanks" and "Emil Klein" leave "unsubscribe". What is left is
  // joined by blanks, so a wish broken into two lines is whole again.
  for (const std::string &line : StringToList(words, '\n'))
    if (!IsAnyOf(line, {&Aside, 1}) && !IsNameOf(line, mail)) wish += (wish.empty() ? "" : " ") + line;
  return wish;
}

/// Below what he answers, perhaps: above it stands a greeting at most.
bool SaysItBelow(const TReturnedMailResult &mail) {
  // Holds for empty words, too, as no line speaks against it. IsToBeRead then wants a reader,
  // IsOrder says no, and WordsToJudge shows the last words.
  return !mail.LastWords.empty() && std::ranges::all_of(StringToList(mail.Words, '\n'), [](const std::string &line) {
    return line.empty() || IsAnyOf(line, {&Greeting, 1});
  });
}

std::vector<std::string> SentencesOf(const std::string &words) { return ParseTokens(words, ".!?\n"); }

// All four conditions must hold. "never send such mails" refuses; "i no longer get your mails" has
// a no and the mails as well, but Wanted tells that he misses them.
bool RefusesMails(const std::string &sentence) {
  const auto has = [&](const TRegExpr &expression) { return IsAnyOf(sentence, {&expression, 1}); };
  constexpr size_t longest = 150;
  return sentence.size() <= longest && IsAnyOf(sentence + " ", NoMoreWords) && has(OfMails) && !has(Wanted);
}

// "cancel my order" has a word of Order but also one of Ending, and so isn't an order.
bool Orders(const std::string &sentence) {
  const auto has = [&](const TRegExpr &expression) { return IsAnyOf(sentence, {&expression, 1}); };
  return !has(Ending) && !has(OfMessages) && (has(Order) || (has(Amount) && has(Asking)));
}

/// "Klein & Co, 12 Long Street", "Eva Kern": below "Best regards".
bool IsOfSignature(const std::string &line) {
  constexpr size_t few = 3; // words
  // Ending is checked because a refusal can be as short as a name: "no more" below the closing
  // stays part of the message.
  return !IsAnyOf(line, {&Ending, 1}) &&
         (line.find_first_of("0123456789@") != line.npos || ParseTokens(line, " ").size() <= few);
}

/// What he says, without greetings and the like; also right below a quote.
std::string Message(const TReturnedMailResult &mail) {
  const std::string subject = OwnSubject(mail);
  // The ". " makes the subject a sentence of its own. A "> " left before a line would keep
  // patterns from fitting that are tied to the beginning.
  return (subject.empty() ? "" : subject + ". ") + Replace(OnlyWish(mail), "> ", "");
}

/// What people also say to other things than newsletters.
bool RefusesShortly(const std::string &words) {
  return std::ranges::any_of(SentencesOf(words),
                             [](const std::string &sentence) { return IsAnyOf(Trim(sentence), ShortRefusals); });
}

// `most` counts bytes, and " ..." comes on top. With 9, "one two three" is cut at the blank at 7
// and gives "one two ...". Without a blank the cut moves back over bytes that continue a
// character, so none is split.
std::string FirstCharacters(const std::string &text, size_t most) {
  if (text.size() <= most) return text;
  size_t end = text.rfind(' ', most);
  if (end == text.npos)
    for (end = most; (static_cast<unsigned char>(text[end]) & 0xC0) == 0x80;) --end; // a whole character
  return Trim(text.substr(0, end)) + " ...";
}

} // namespace

Wish WantsNoMore(const TReturnedMailResult &mail) {
  if (!IsEmail(mail.Writer)) return Wish::None;
  const std::string own = OwnSubject(mail), wish = OnlyWish(mail);
  const auto isWish = [](const std::string &words) { return IsAnyOf(Trim(words), Wishes); };
  // Subject and words must each be empty or a wish, and not both empty. "Re: News" is no subject
  // of his own, so "unsubscribe" below it is Certain; below "Summer trip" it isn't, and the weaker
  // checks follow.
  if (!(own + wish).empty() && (own.empty() || isWish(own)) && (wish.empty() || isWish(wish))) return Wish::Certain;
  // Stands behind the check above, so a machine's mail that is nothing but a wish is still
  // Certain. Otherwise it needs a whole sentence that is one; loose words don't count.
  if (mail.IsByMachine) return std::ranges::any_of(SentencesOf(mail.Words), isWish) ? Wish::Perhaps : Wish::None;
  // Newsletters of others tell how to leave them, too, but not as somebody who asks for it above his signature.
  constexpr size_t longest = 400;
  // A single word isn't enough: a lone "unsubscribe" is what links in newsletters say.
  const auto isAsked = [](const std::string &sentence) {
    const std::string words = Trim(sentence);
    return words.find(' ') != words.npos && (IsAnyOf(words, Wishes) || IsAnyOf(words, Refusals));
  };
  if (!mail.IsAnswer && mail.Words.size() >= longest)
    return isWish(own) || std::ranges::any_of(SentencesOf(mail.Words.substr(0, longest)), isAsked) ? Wish::Perhaps
                                                                                                   : Wish::None;
  return AnswersNo(SubjectOf(mail) + "\n" + mail.Words) ? Wish::Perhaps : Wish::None;
}

bool IsToBeRead(const TReturnedMailResult &mail) {
  // What stands before the first colon, or the whole subject without one: "Out of office: News" is
  // left out below, "Re: Out of office" isn't. The blank added there lets "on leave" fit at the
  // end.
  const std::string subject = SubjectOf(mail), before = subject.substr(0, subject.find(':'));
  if (mail.IsByMachine || !IsEmail(mail.Writer) || IsAnyOf(before + " ", {&Away, 1})) return false;
  if (!mail.IsAnswer && !IsAnyOf(subject, {&AnswerSubject, 1})) { // some write a new mail about the newsletter
    const std::string all = subject + "\n" + mail.Words + " ";
    // A mail that is no answer must name a newsletter and also have a word for an end. Long ones
    // are left out, while a long answer is read without a look at its words.
    return !IsLetter(mail) && IsAnyOf(all, {&OfMessages, 1}) && IsAnyOf(all, {&Ending, 1}) && !IsAnyOf(all, {&Away, 1});
  }
  if (IsLetter(mail)) return true;
  const std::string words = WordsToJudge(mail), said = Message(mail);
  // An answer that is empty or nothing but thanks needs no reader: "Thanks for the newsletter!" is
  // passed over, "Thanks, who is coming?" isn't.
  return SaysItBelow(mail) || SoundsLikeNo(words) || !(said.empty() || IsThanksAlone(said, mail.Writer));
}

bool IsLetter(const TReturnedMailResult &mail) {
  constexpr size_t few = 600; // letters
  return mail.Words.size() > few;
}

bool IsOrder(const TReturnedMailResult &mail) {
  if (IsLetter(mail)) return false;
  const std::string words = WordsToJudge(mail);
  if (SaysItBelow(mail) || AnswersNo(words)) return false;
  const std::vector<std::string> lines = StringToList(mail.Words, '\n');
  // From the first closing on, lines that look like a signature are dropped, or "12 Long Street"
  // would be judged as a sentence. Other lines there stay. Without a closing this is the end of
  // the list, and all lines are kept.
  const auto closing = std::ranges::find_if(lines, [](const auto &line) { return IsAnyOf(line, {&Closing, 1}); });
  TReturnedMailResult own = mail;
  own.Words.clear();
  for (auto line = lines.begin(); line != lines.end(); ++line)
    if (line < closing || !IsOfSignature(*line)) own.Words += *line + "\n";
  // One sentence that is neither thanks nor an order makes it fail: "Two tickets please. Is there
  // parking?" is none.
  return std::ranges::all_of(SentencesOf(Message(own)), [&](const std::string &sentence) {
    return TrimView(sentence).empty() || IsThanksAlone(sentence, mail.Writer) || Orders(sentence);
  });
}

std::string WordsToJudge(const TReturnedMailResult &mail) {
  // Limits in bytes, for the beginning and for each sentence added. Sentences are added while the
  // text has at most 600, so the last one may go beyond.
  constexpr size_t most = 400, mostOfSentence = 200;
  const std::string subject = FirstCharacters(SubjectOf(mail), mostOfSentence),
                    text = Replace(mail.Words, "\n", " "); // mail programs break lines
  std::string words = FirstCharacters(text, most);
  if (text.size() > most) {
    // Without the four signs of " ..." this is the place where the beginning ended. It can be used
    // in mail.Words, because blanks took the place of its line breaks one for one.
    const size_t shown = words.size(), behind = shown - std::string_view(" ...").size();
    std::string before; // the line above may begin the sentence
    for (const std::string &sentence : SentencesOf(mail.Words.substr(behind))) {
      const bool isNo = IsAnyOf(sentence + " ", NoMoreWords);
      const std::string whole = isNo ? Trim(sentence) : Trim(before) + " " + Trim(sentence);
      if (words.size() <= most + mostOfSentence && (isNo || (!before.empty() && IsAnyOf(whole + " ", NoMoreWords))))
        words += " " + FirstCharacters(whole, mostOfSentence) + " ...";
      // Nothing is carried over from a sentence that refuses by itself, or joining it to the next
      // would bring the same refusal in again.
      before = isNo ? "" : sentence;
    }
    // Counts just when the loop added nothing. Of 1000 bytes the search for a blank starts at 800,
    // but in shorter texts not before the end of the beginning, so that nothing is shown twice.
    if (const size_t last = text.find(' ', std::max(behind, text.size() - std::min(text.size(), mostOfSentence)));
        words.size() == shown && last != text.npos)
      words += text.substr(last); // nobody knows all words for it, and people say it at the end
  }
  const bool isOwnSubject = !subject.empty() && subject.find(':') == subject.npos;
  if (SaysItBelow(mail)) {
    // The last words may begin with the words shown already; then just the rest goes behind the
    // mark.
    const std::string last = Replace(mail.LastWords, "\n", " "),
                      below = Trim(last.substr(last.starts_with(words) ? words.size() : 0));
    if (!below.empty()) words += (words.empty() ? "" : " ") + std::string(QuoteMark) + below;
  } else if (!SoundsLikeNo(mail.Words))
    for (const std::string &sentence : SentencesOf(mail.Beside))
      if (words.size() <= most + mostOfSentence && SoundsLikeNo(sentence))
        words += " " + std::string(QuoteMark) + FirstCharacters(Trim(sentence), mostOfSentence);
  // A subject of his own follows in brackets, and so does "Re: ..." if it refuses. IsWishAlone and
  // RefusesMessages cut at the first "(" and so judge without it.
  if (words.empty()) words = subject;
  else if (isOwnSubject || IsAnyOf(subject + " ", NoMoreWords)) words += " (" + subject + ")";
  // The cast matters: where char is signed, bytes of letters with accents are negative and would
  // become blanks.
  for (char &sign : words)
    if (static_cast<unsigned char>(sign) < ' ') sign = ' ';
  return words;
}

bool IsWishAlone(const std::string &words) { return IsAnyOf(Trim(words.substr(0, words.find('('))), Wishes); }

bool SoundsLikeNo(const std::string &words) {
  return IsAnyOf(words + " ", NoMoreWords) || std::ranges::any_of(SentencesOf(words), [](const std::string &sentence) {
           return IsAnyOf(Trim(sentence), Wishes) || IsAnyOf(Trim(sentence), Refusals);
         });
}

bool AnswersNo(const std::string &words) { return SoundsLikeNo(words) || RefusesShortly(words); }

// Cut at the comma, so that "Best regards, Eva Kern" counts. Aside also knows greetings and what
// programs add, hence "Hi Eva," and "Sent from my phone" pass, too.
bool IsClosing(const std::string &line) { return IsAnyOf(Trim(line.substr(0, line.find(','))), {&Aside, 1}); }

bool IsThanksAlone(const std::string &words, const std::string &writer) {
  const std::vector<std::string> parts = ParseTokens(words, ".,!"),
                                 own = ParseTokens(FoldText(writer.substr(0, writer.find('@'))), ".-_");
  const auto isName = [&](const std::string &part) { // of eva.kern@c.example
    return std::ranges::all_of(ParseTokens(FoldText(part), " "),
                               [&](const std::string &name) { return std::ranges::find(own, name) != own.end(); });
  };
  const auto isThanks = [](const std::string &part) { return IsAnyOf(Trim(part), {&Thanks, 1}); };
  return !SoundsLikeNo(words) && std::ranges::any_of(parts, isThanks) &&
         std::ranges::all_of(parts, [&](const std::string &part) {
           return isThanks(part) || IsAnyOf(Trim(part), {&Politeness, 1}) || isName(part);
         });
}

bool NotesNo(const std::string &words) { return SoundsLikeNo(words) || IsAnyOf(words, NotedNo); }

bool MayBeNo(const std::string &words) {
  // A single word is enough here: "only by post" raises a doubt, though NotesNo doesn't know it.
  // Words in the long list must have no letter from a to z beside them, so "no" isn't found in
  // "notes".
  static const TRegExpr doubts(
      "n't|n'|(^|[^a-z])("
      "no|not|only|none|nothing|nobody|never|stop[a-z]*|end[a-z]*|enough|off|out|left|leave[a-z]*|gone|away|old|ex|"
      "former|"
      "moved|"
      "quit|cancel[a-z]*|delet[a-z]*|remov[a-z]*|block[a-z]*|complain[a-z]*|angry|"
      "nur|nicht[a-z]*|nie[a-z]*|kein[a-z]*|ohne|raus|weg|aus|ab|alt[a-z]*|ehemal[a-z]*|früher[a-z]*|ausge[a-z]*|"
      "gek(ü|ue)nd[a-z]*|gel(ö|oe)scht|l(ö|oe)sch[a-z]*|entfern[a-z]*|streich[a-z]*|gestrichen|verzicht[a-z]*|genug|"
      "verzog[a-z]*|gesperrt|sperr[a-z]*|"
      "ne|non|seul[a-z]*|uniquement|pas|plus|rien|jamais|sans|ancien[a-z]*|parti[a-z]*|quitt[a-zé]*|supprim[a-zé]*|"
      "retir[a-zé]*|refus[a-zé]*|"
      "assez|marre|"
      "nada|nunca|sin|ni|baja|fuera|antigu[a-z]*|borr[a-z]*|elimin[a-z]*|quit[a-z]*|bloque[a-z]*|muri(ó|o|eron)|s(o|ó)"
      "lo|(ú|u)nicamente|dej[a-zó]*|harto|harta|basta"
      ")([^a-z]|$)");
  return NotesNo(words) || doubts.Matches(Replace(LowerText(words), "’", "'"));
}

bool CellSaysNo(std::string_view text, bool isNote) {
  const std::string_view value = TrimView(text);
  constexpr size_t shortest = 4; // "stop"
  if (isNote) return !value.empty() && NotesNo(std::string(value));
  // Leaves out what is shorter than "stop", and single words with "@" or "/", such as addresses,
  // links or dates. Notes were answered above and don't come here.
  if (value.size() < shortest || (value.find(' ') == value.npos && value.find_first_of("@/") != value.npos))
    return false;
  if (Ended.AreIn(value)) return true;
  // A value with none of these parts ends here. A phrase added to Refusals or NotedNo is therefore
  // found in such values just when one of the parts is in them, too.
  if (!OfRefusals.AreIn(value)) return false;
  constexpr size_t enough = 10'000;
  // Each thread has its own, so no lock is needed. Beyond 10,000 values all are forgotten at once,
  // which bounds the memory.
  thread_local std::unordered_map<std::string, bool> judged; // interests and towns come again and again
  if (judged.size() > enough) judged.clear();
  // A new value is entered as false and corrected below. Nothing in between may add to `judged`,
  // since `known` could become invalid.
  const auto [known, isNew] = judged.try_emplace(std::string(value));
  if (isNew) {
    std::string words(value);
    // RefusesMessages cuts at "(" and would lose the "stop". With dots it reads "Berg .stop.",
    // where "stop" is a sentence of its own and a refusal.
    std::ranges::replace_if(
        words, [](char c) { return c == '(' || c == ')'; }, '.'); // "Berg (stop)"
    known->second = IsAnyOf(words, NotedNo) || RefusesMessages(words);
  }
  return known->second;
}

bool RefusesMessages(const std::string &words) {
  // What may be of the newsletter itself says nothing of him; behind a long mail stand sentences of its own.
  constexpr size_t shortened = 300;
  // Words that begin with the mark have nothing of his own: the text is cut at 0 and refuses
  // nothing.
  const size_t quote = words.starts_with(QuoteMark) ? 0 : words.find(" " + std::string(QuoteMark));
  // A mark before 300 introduces words that may be quoted, and ends his own. Further on it may be
  // the dots with which WordsToJudge shortens at 400; the sentences behind those are his and are
  // judged, too.
  const std::string own = words.substr(0, std::min(words.find('('), quote < shortened ? quote : words.npos));
  return std::ranges::any_of(SentencesOf(own), [](const std::string &sentence) {
    // Refusals and RefusesMails are about messages by themselves, while a wish needs a newsletter
    // or list named beside it: "remove me" alone isn't enough here.
    return IsAnyOf(Trim(sentence), Refusals) || RefusesMails(Trim(sentence)) ||
           (IsAnyOf(Trim(sentence), Wishes) && IsAnyOf(sentence, {&OfMessages, 1}));
  });
}

std::string NamedByUnsubscribeMail(const std::string &words) { return UnsubscribeSentence(words).Named; }
