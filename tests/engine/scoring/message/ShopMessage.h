// A message with something for nearly every variable. Its clocks, all of 1 January 2007, Date 09:00:00 UTC:
//   Message-ID 09:00:01.5, boundary 09:00:00, Thread-Index 08:48:20, first Content-ID 09:00:20
#pragma once
#include <string_view>

// VariablesTest compares exact text, so a change to one character here can change many expected
// values. The text starts right after the opening bracket, since an empty first line would end the
// header. Several details belong together: the img with cid: names the Content-ID of the PNG part,
// the font has the colour of the body so that "hidden words" goes to Invisible and not to Content,
// and cheap.com in the Subject counts as a third link. The img tag says 10 by 10, while ImgSize
// expects P100x050 from the image data.
inline constexpr std::string_view ShopMessage = R"(Return-Path: <bounce@shop.example>
Received: (qmail 123 invoked by uid 1); 1 Jan 2007 09:00:12 -0000
Received: from mx.shop.example [192.0.2.7] by mail.home.example with ESMTP
	id A1B2 for <ann@home.example>; Mon, 1 Jan 2007 10:00:09 +0100
Received: from pc.shop.example [10.1.2.3] by mx.shop.example with SMTP id C3D4; Mon, 1 Jan 2007 10:00:05 +0100
X-Drweb: Trojan.A
X-Spam-Status: No
X-Spam-Type: offer
From: "John Smith" <JohnSmith@shop.example>
Reply-To: Sales <JohnSmith@shop.example>
To: Ann Lee <ann@home.example>, bob@home.example
Cc: carl@home.example
Subject:	[SPAM] New prices at cheap.com
Date: Mon, 1 Jan 2007 10:00:00 +0100
Message-ID: <01c72d83$387c89c0$0100a8c0@pc>
X-Mailer: Shop Mail 2
User-Agent: Shop Agent
X-MimeOLE: Produced By Shop
Thread-Index: AcctgZZcIgABAgMEBQaBBwgJCgsMDQ==
List-Unsubscribe: <mailto:out@shop.example>, (or) <http://shop.example/out>
MIME-Version: 1.0
Content-Type: multipart/mixed; boundary="----=_NextPart_000_0001_01C72D8B.995C1000"

------=_NextPart_000_0001_01C72D8B.995C1000
Content-Type: text/plain; charset=us-ascii

Plain words
------=_NextPart_000_0001_01C72D8B.995C1000
Content-Type: text/html; charset=utf-8

<html><head><title>Offer</title><meta name="generator" content="Shop Editor"><style>p{color:red}</style></head>
<body bgcolor="#FFFFFF"><!--a remark--><p class="big" id="top">Name: Ann</p><p>Phone: 01 42 68 53 00</p>
<table border="0"><tr><td align="center"><font color="#FFFFFF">hidden words</font>
<a href="http://www.shop.example/a/buy.html?id=7">Buy now</a>
<a href="https://shop.example/"><img src="http://img.shop.example/p/pic.gif" width="10" height="10"></a>
<img src="cid:01c72d83$43836a00$0100a8c0@pc"><foo></td></tr></table>
<p>JohnSmith@shop.example</p><p>Best regards</p></body></html>
------=_NextPart_000_0001_01C72D8B.995C1000
Content-Type: image/png; name="logo.png"
Content-Transfer-Encoding: base64
Content-ID: <01c72d83$43836a00$0100a8c0@pc>

iVBORw0KGgoAAAANSUhEUgAAAGQAAAAyCAIAAAAAAAAAAAAAAA==
------=_NextPart_000_0001_01C72D8B.995C1000
Content-Type: application/pdf; name="ann-2007.pdf"
Content-Disposition: attachment; filename="ann-2007.pdf"
Content-Transfer-Encoding: base64

JVBERi0xLjQKJXgKMSAwIG9iago8PCAvVHlwZSAvQ2F0YWxvZyAvUGFnZXMgMiAwIFIgPj4KZW5k
b2JqCjIgMCBvYmoKPDwgL0ZvbnREZXNjcmlwdG9yIDMgMCBSID4+CnN0cmVhbQphYmMKZW5kc3Ry
ZWFtCmVuZG9iago=
------=_NextPart_000_0001_01C72D8B.995C1000
Content-Type: audio/mpeg; name="song.mp3"
Content-Disposition: attachment; filename="song.mp3"
Content-Transfer-Encoding: base64

AAD/+5BkAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA
AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA
AAAAAAAAAAAAAAAAAAAAAAAAAAAAAExBTUUzLjk3AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA
AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA
AAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAA
------=_NextPart_000_0001_01C72D8B.995C1000
Content-Type: application/zip; name="all.zip"
Content-Disposition: attachment; filename="all.zip"
Content-Transfer-Encoding: base64

UEsDBBQAAAAAAII9mV2DFtyMAQAAAAEAAAAFAAAAYS5leGV4UEsBAhQDFAAAAAAAgj2ZXYMW3IwB
AAAAAQAAAAUAAAAAAAAAAAAAAIABAAAAAGEuZXhlUEsFBgAAAAABAAEAMwAAACQAAAAAAA==
------=_NextPart_000_0001_01C72D8B.995C1000--
)";

inline constexpr std::string_view ShopSections = R"(=== HdrFieldNames: values
received:R
return-path:A
from:F
to:T
subject:S
date:D
message-id:I
cc:K
reply-to:P
mime-version:M
content-type:Y
x-mailer:X
=== HdrAdnContentType: named-patterns
t:^text/plain
h:^text/html
m:^multipart/mixed
i:^image/
=== HdrAdnMailer: named-patterns
s:Shop
=== HdrAdnUserAgent: named-patterns
n:nothing
=== HdrCharset: named-patterns
u:^utf
=== AdnUrlText: named-patterns
b:^Buy
=== AdnLines: named-patterns
g:regards
=== AdnHtmlMacros: named-patterns
HEAD:/HD.*/hd
=== Profils: rules
Shop:From=shop
Again:Profil=^Shop$
=== TLD: values hashed
example
com
=== Tld2: values hashed
com
)";
