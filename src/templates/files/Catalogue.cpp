#include "templates/files/Catalogue.h"
#include "shared/Charsets.h"
#include "shared/Loc.h"
#include "shared/Services.h"
#include "shared/Strings.h"
#include <algorithm>
#include <iterator>
#include <pugixml.hpp>
#include <sstream>

namespace {

template <class TItem> TItem *FindById(std::vector<TItem> &items, std::string_view id) {
  const auto found = std::ranges::find(items, id, &TItem::Id);
  return found == items.end() ? nullptr : &*found;
}

std::string WebAddress(const char *address) { return ParseURL(address).Host.empty() ? "" : address; }

class TCatalogueReader : public pugi::xml_tree_walker {
public:
  TTemplateCatalogue Result;

  bool for_each(pugi::xml_node &node) override {
    const auto is = [&](std::string_view name) { return EqualNoCase(node.name(), name); };
    const auto value = [&](const char *name) { return node.attribute(name).value(); };
    if (is("authentication")) Result.Authentication = std::string_view(value("value")) == "true";
    else if (is("infoMail")) Result.InfoMail = std::string_view(value("value")) == "true";
    else if (is("category")) Result.Categories.push_back({value("id"), WebAddress(value("imgURL")), {}, {}});
    else if (is("template")) AddTemplate(node);
    else if (is("coolname")) AddName(node);
    else if (TTemplateDefinition *owner = TemplateOf(node.parent())) {
      if (is("url")) SetUrl(*owner, value("name"), WebAddress(value("value")));
      else if (is("author")) owner->AuthorName = value("name"), owner->AuthorUrl = WebAddress(value("url"));
    }
    return true;
  }

private:
  void AddTemplate(const pugi::xml_node &node) {
    TCatalogueCategory *category = FindById(Result.Categories, node.attribute("category").value());
    if (!category) return;
    TTemplateDefinition added;
    added.Id = node.attribute("id").value();
    added.Kind = node.attribute("kind").value();
    added.Date = node.attribute("date").value();
    category->Templates.push_back(std::move(added));
  }
  TTemplateDefinition *TemplateOf(const pugi::xml_node &node) {
    if (!EqualNoCase(node.name(), "template")) return nullptr;
    TCatalogueCategory *category = FindById(Result.Categories, node.attribute("category").value());
    return category ? FindById(category->Templates, node.attribute("id").value()) : nullptr;
  }
  void AddName(const pugi::xml_node &node) {
    const auto name =
        std::pair(ConvertLng(node.attribute("lng").value()), std::string(node.attribute("value").value()));
    if (EqualNoCase(node.parent().name(), "template")) {
      if (TTemplateDefinition *owner = TemplateOf(node.parent())) owner->Names.push_back(name);
      return;
    }
    pugi::xml_node around = node.parent();
    while (around && !EqualNoCase(around.name(), "category")) around = around.parent();
    if (TCatalogueCategory *category = around ? FindById(Result.Categories, around.attribute("id").value()) : nullptr)
      category->Names.push_back(name);
  }
  static void SetUrl(TTemplateDefinition &owner, std::string_view name, std::string address) {
    if (name == "snapshot") owner.SnapshotUrl = std::move(address);
    else if (name == "zip") owner.ZipUrl = std::move(address);
    else if (name == "details") owner.DetailsUrl = std::move(address);
    else if (name == "bandeau") owner.BannerUrl = std::move(address);
  }
};

void AddElement(pugi::xml_node parent, const char *element,
                std::initializer_list<std::pair<const char *, std::string_view>> attributes) {
  pugi::xml_node node = parent.append_child(element);
  for (const auto &[name, value] : attributes) node.append_attribute(name).set_value(std::string(value).c_str());
}

void AddNames(pugi::xml_node parent, const TCoolNames &names) {
  for (const auto &[language, name] : names)
    AddElement(parent, "coolname", {{"lng", Languages.at(static_cast<size_t>(language))}, {"value", name}});
}

} // namespace

int ConvertLng(std::string_view language) {
  const auto found = std::ranges::find(Languages, LowerText(language));
  return found == Languages.end() ? 0 : static_cast<int>(found - Languages.begin());
}

std::string GetCoolname(const TCoolNames &names, std::string_view language) {
  const auto found = std::ranges::find(names, ConvertLng(language), &TCoolNames::value_type::first);
  return found == names.end() ? "" : found->second;
}

TTemplateCatalogue DeserializeOnlineTemplates(std::string_view xml) {
  pugi::xml_document document;
  if (!document.load_buffer(xml.data(), xml.size())) return {};
  TCatalogueReader reader;
  document.traverse(reader);
  for (TCatalogueCategory &category : reader.Result.Categories)
    std::ranges::stable_sort(category.Templates, [](const TTemplateDefinition &a, const TTemplateDefinition &b) {
      return LowerText(a.Date) > LowerText(b.Date);
    });
  return std::move(reader.Result);
}

std::string SerializeOnlineTemplates(const TTemplateCatalogue &catalogue) {
  const auto text = [](bool value) { return value ? "true" : "false"; };
  pugi::xml_document document;
  pugi::xml_node root = document.append_child("datastream");
  AddElement(root, "authentication", {{"value", text(catalogue.Authentication)}});
  AddElement(root, "infoMail", {{"value", text(catalogue.InfoMail)}});
  for (const TCatalogueCategory &category : catalogue.Categories) {
    AddElement(root, "category", {{"id", category.Id}, {"imgURL", category.ImageUrl}});
    AddNames(root.last_child(), category.Names);
    for (const TTemplateDefinition &each : category.Templates) {
      AddElement(root, "template",
                 {{"category", category.Id}, {"id", each.Id}, {"kind", each.Kind}, {"date", each.Date}});
      pugi::xml_node node = root.last_child();
      AddNames(node, each.Names);
      const std::pair<const char *, std::string_view> addresses[] = {{"snapshot", each.SnapshotUrl},
                                                                     {"zip", each.ZipUrl},
                                                                     {"details", each.DetailsUrl},
                                                                     {"bandeau", each.BannerUrl}};
      for (const auto &[name, address] : addresses)
        if (!address.empty()) AddElement(node, "url", {{"name", name}, {"value", address}});
      if (!each.AuthorName.empty()) AddElement(node, "author", {{"name", each.AuthorName}, {"url", each.AuthorUrl}});
    }
  }
  std::ostringstream out;
  document.save(out, "  ");
  return out.str();
}
