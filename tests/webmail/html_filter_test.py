"""What a browser's parser makes of HTML that has passed the filter."""
import re
import subprocess
import sys
import unittest

import html5lib

PROGRAM = sys.argv[1]
ELEMENTS = set("html head body a b br div font h1 img li p span table tbody td tr ul".split())  # of those that pass
ATTRIBUTES = set("align alt background bgcolor cellpadding color face href src style target title width".split())

HOSTILE = [
    "<script>alert(1)</script>", "<ScRiPt/x>alert(1)</scriptx></script\n>", "<scr<script>ipt>alert(1)</script>", "<script>alert(1)",
    "<img src=x onerror=alert(1)>", "<img/src='http://a.example/'/onerror=alert(1)>", '<img """><script>alert(1)</script>">',
    '<p title="x"onclick=alert(1)>', "<p title='\" onclick=\"alert(1)'>", "<p =onclick=alert(1) title=`x onclick=alert(1)`>",
    "<body onload=alert(1) background='javascript:alert(1)'>", "<p id=app name=cookie class=dialog contenteditable is=x-y>",
    "<a href='javascript:alert(1)'>", "<a href=' \x01JaVa\tscript:alert(1)'>", "<a href='&#106;ava&#x73cript&colon;alert(1)'>",
    "<a href='data:text/html,x'>", "<a href='//a.example'>", "<a href='/api/logout'>", "<a href='http:/api/logout'>",
    "<a href='h ttp://a.example'>", "<a href='ht&shy;tp://a.example'>", "<a href='cid:x'>", "<a href=x href=http://a.example target=_self>",
    "<img src='data:text/html,x'>", "<img srcset='/api/logout 1x' src='?'>", "<p src=http://a.example href=http://a.example>",
    "<img src='http://a.example/?cid:x'>", "<img src='http://a.example/' alt='cid:x' title=cid:x>cid:x", "<img src='cid:x&id=1\"onerror=alert(1)'>",
    "<style>img[src*='id=a']{background:url(http://a.example/a)}</style>", "<link rel=stylesheet href=http://a.example>",
    "<p style='position:fixed'>", "<p style='color:red; POSITION\n: fixed'>", "<p style='/**/position/**/:fixed'>",
    "<p style='pos\\69tion:fixed'>", "<p style='a:b{}position:fixed'>", "<p style='color:red&semi;&#112;osition:fixed'>",
    "<p style='background:URL(http://a.example)'>", "<p style='background:url&lpar;/x)'>", "<p style='background:u\\rl(/x)'>",
    "<svg><style><img src=x onerror=alert(1)></style></svg>", "<svg><svg></svg><a xlink:href='javascript:alert(1)'></svg>",
    "<math><mtext><table><mglyph><style><img src=x onerror=alert(1)>", "<noscript><p title='</noscript><img src=x onerror=alert(1)>'>",
    "<textarea><p title='</textarea><script>alert(1)</script>'>", "<xmp><p title='</xmp><script>alert(1)</script>'>",
    "<iframe srcdoc='<script>alert(1)</script>'></iframe>", "<object data=x><embed src=x></object><embed src=x>",
    "<template><script>alert(1)</script></template>", "<base href=http://a.example><meta http-equiv=refresh content='0;url=x'>",
    "<form action=http://a.example><input name=password><button formaction='javascript:alert(1)'>",
    "<!--><script>alert(1)</script>-->", "<!-- --!><img src=x onerror=alert(1)>-->", "<![CDATA[><img src=x onerror=alert(1)>]]>",
    "<<!---->script>alert(1)<<x>/script>", "<\0script>alert(1)</script>", "<img src='http://a.example/?",
    "<p " + "title=x " * 5000 + "onclick=alert(1)>", "<p title='" + "x" * 10230 + "' onclick=alert(1) alt='><script>'>",
]

NEWSLETTER = """<body bgcolor="#eeeeee"><table width="600" cellpadding="0" align="center" style="border:1px solid #ccc;font-family:'Open Sans', Arial">
<tr><td background="https://a.example/back.png"><h1 style="margin:0;background-position:top">Caf&eacute; &amp; more &lt;3&nbsp;&#x1F600;</h1>
<a target="_blank" href="https://a.example/?a=1&amp;b=2#c" title="&quot;Go&quot; &raquo;"><img src="data:image/png;base64,AAAA" alt=""></a>
<ul><li><font face="Arial" color="red">1 < 2</font><br></ul><a target="_parent" href="mailto:a@a.example">a</a></table></body>"""


def parsed(html):
    return html5lib.parse(html, namespaceHTMLElements=False)


def filtered(html):
    return subprocess.run([PROGRAM], input=html.encode(), capture_output=True, check=True).stdout.decode()


def outline(html):
    return [(element.tag, element.attrib, element.text, element.tail) for element in parsed(html).iter()]


class HtmlFilterTest(unittest.TestCase):
    def test_nothing_hostile_is_left(self):
        for hostile in HOSTILE:
            with self.subTest(hostile[:100]):
                for element in parsed(filtered(hostile + "<img src=\"cid:a\"><b title='b'>")).iter():
                    self.assertIn(element.tag, ELEMENTS)
                    for name, value in element.attrib.items():
                        self.check_attribute(element.tag, name, value)
                    self.assertNotIn("SECRET", (element.text or "") + (element.tail or ""))

    def check_attribute(self, tag, name, value):
        self.assertIn(name, ATTRIBUTES)
        if name in ("src", "background") and re.fullmatch(r"/picture\?id=SECRET&cid=[^&]*", value):
            return
        self.assertNotIn("SECRET", value)
        if name in ("href", "src", "background"):
            self.assertIn((tag, name), [("a", "href"), ("img", "src")])
            self.assertRegex(value, "^https?://")
        self.assertNotRegex(value if name == "style" else "", r"(?i)position|url\(|\\")
        self.assertEqual(value if name == "target" else "_blank", "_blank")

    def test_a_newsletter_keeps_its_look(self):
        around = "<!DOCTYPE html><html><head><title>News</title><style>p {}</style><!--[if mso]><b><![endif]--></head>"
        self.assertEqual(outline(filtered(around + NEWSLETTER.replace(' target="_blank"', "").replace("<h1", "<H1"))), outline(NEWSLETTER))

    def test_what_goes_leaves_the_rest(self):
        for given, left in [("a<o:p>b</o:p><svg><svg/><text>c</text></svg>d<object><object></object>e</object>f", "abdf"),
                            ("<!--[if !mso]><!-->a<!--<![endif]--><!-- -- > b --->c", "ac"),
                            (f"<p align=left title={'x' * 10225} style='color: red; position: fixed'>", '<p align="left" style="color: red">'),
                            ("<body marginwidth=9 style='MARGIN:0;padding-top:4px'>", '<body style="qbwebmail_ignore11:0;qbwebmail_ignore10:4px">')]:
            self.assertEqual(filtered(given), left)

    def test_nesting_ends_where_a_browser_would_take_ages(self):
        for tags in ("<div>", "<span>", "<b>x", "<p><span>", "<span><p></p>", "<blockquote><p>", "<ul><li>", "<div><table><tr><td>",
                     "<font color={}><p>x", "<i title={}><div></div>", "<span><div></span>", "<table><tr><td><font color={}>",
                     "<div><tr>", "<b></table>", "<table><font color={}>x</table>", "<p><hr><q>", "<li><ul></li>"):
            with self.subTest(tags):
                page = filtered("".join(tags.format(i) for i in range(3000)) + "<div>The end</div>")
                self.assertEqual(filtered(page), page)
                tree = parsed(page)
                self.assertLess(sum(1 for _ in tree.iter()), 600_000)
                self.assertIn("The end", "".join(tree.itertext()))
                depth, level = 0, [tree]
                while level:
                    depth, level = depth + 1, [child for element in level for child in element]
                self.assertLess(depth, 1700)

    def test_who_closes_his_tags_nests_no_more(self):
        round = "".join(f"<b title={i}>" for i in range(390)) + "<p>x" * 50 + "</b>" * 390
        self.assertLess(sum(1 for _ in parsed(filtered(round * 20)).iter()), 100_000)

    def test_fonts_go_on_where_a_browser_has_them_go_on(self):
        fonts = "".join(f"<font color={i}>" for i in range(300))
        for before, text in (("<b>{}</b>", "<p>x"), ("<h1>{}</h2>", "<p>x"), ("<dl><dt><li></li>{}<dt>", "<p>x"), ("<table>{}", "</br><tr>"),
                             ("<table><td></tr>{}", "<td></td>x"), ("<table><td><div>{}</div></thead>", "<p>x"),
                             ("<div>{}" + "<div>" * 9 + "</font>" * 300 + "</div>" * 10, "<p>x")):
            with self.subTest(before + text):
                self.assertLess(sum(1 for _ in parsed(filtered(before.format(fonts) + text * 1000)).iter()), 100_000)
        # It moves all that stands in the blocks, each time.
        self.assertLess(filtered(fonts + "<div>" * 9 + "<hr>" * 2000 + "</font>" * 300).count("</font>"), 100)

    def test_nobody_is_made_to_close_his_tags(self):
        self.assertEqual(filtered("<p><font>x" * 1000).count("<p>"), 1000)
        for careless in ("<tr><font color=red><td>x</tr>", "<p>x", "<li>x", "<p><span>x", "<tr><td><font color=red><div>x", "<a name=x>", "<p><font color=red>x</font>",
                         "<div><span>x</div>", "<div><blockquote><p>x</blockquote></div>", "<dt>x<dd><div>x"):
            html = "<table>" + careless.replace("=red", '="red"') * 2000
            with self.subTest(careless):
                self.assertEqual(filtered(html).replace(' target="_blank"', ""), html.replace(" name=x", ""))


if __name__ == "__main__":
    unittest.main(argv=sys.argv[:1])
