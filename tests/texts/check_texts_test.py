"""The check of the texts finds each kind of fault, and nothing in sound texts."""
import sys
import tempfile
import unittest
from pathlib import Path

sys.dont_write_bytecode = True
import check_texts

SOUND = {
    "texts/a.tsv": "qsOk\tOK\tOK\tOK\tOK\nqsSame\t\t\t\t\tqsOk\nqsCount\t%d à 50 %\t%d at 50%\t%d mit 50 %\t%d al 50 %\n"
                   "EditForm.Name.Caption\ta\ta\ta\ta\nEditForm.Caption\ta\ta\ta\ta\nqsDay_1\ta\ta\ta\ta\nqsDay_2\ta\ta\ta\ta\n",
    "texts/waiting.txt": "qsCount  # the next version counts\n",
    "texts/families.txt": "# none\nqsDay_{1..2}\nqsMay_*\n",
    "assets/Services.ini": "[Addresses]\nG=/\n",
    "assets/pages/a.html": "<b data-loc='qsOk'>qsThisIsProse</b>",
    "src/a.cpp": 'Loc("QSOK"); // "qsComment"\nLoc("qsDay_" + n) + Loc("~G") + Loc("qsMay_");\nchar c = \'"\'; Ask("YesBut=qsOk\\r\\nNo=qsSame");',
    "src/EditForm.ui": '<ui><class>TEditForm</class><widget class="QDialog" name="x"><property name="windowTitle"><string>a</string></property>'
                       '<widget class="QLabel" name="Name"><property name="text"><string>a</string></property></widget>'
                       '<widget class="QLabel" name="Sign"><property name="text"><string notr="true">+</string></property></widget></widget></ui>',
}

FAULTS = [
    ("texts/a.tsv", "qsSame", "qsOK", "texts/a.tsv:2: qsOK is also in texts/a.tsv:1"),
    ("texts/a.tsv", "50 %\t%d at", "50 %\t%s at", "texts/a.tsv:3: qsCount: us has the places ['s'], fr has ['d']"),
    ("texts/a.tsv", "OK\tOK\tOK\tOK", "OK\tOK\tOK\t", "texts/a.tsv:1: qsOk has no text for es"),
    ("texts/a.tsv", "OK\tOK\tOK\tOK", "OK\tOK\tOK", "texts/a.tsv:1: 4 columns instead of key, fr, us, de, es and perhaps a fallback key"),
    ("texts/a.tsv", "OK\tOK\tOK\tOK", "OK\tOK\tOK\t→", "texts/a.tsv:1: qsOk: Windows-1252 has no '→' (es)"),
    ("texts/a.tsv", "OK\tOK\tOK\tOK", "OK ?\tOK\tOK\tOK", "texts/a.tsv:1: qsOk: French needs no-break spaces before : ; ? ! and inside « »"),
    ("texts/a.tsv", "\t\tqsOk", "\t\tqsNone", "texts/a.tsv:2: qsSame falls back to qsNone, which no table has"),
    ("texts/families.txt", "1..2", "1..3", "texts/families.txt:2: no table has the text qsDay_3"),
    ("assets/pages/a.html", "'qsOk'", "'qsLost'", "assets/pages/a.html:1: no table has the text qsLost"),
    ("src/a.cpp", "No=qsSame", "No=qsLost", "src/a.cpp:3: no table has the text qsLost"),
    ("src/a.cpp", "~G", "~H", "src/a.cpp:2: no table has the text ~H"),
    ("texts/waiting.txt", "qsCount", "", "texts/a.tsv:3: nothing names qsCount: delete it, or say in texts/waiting.txt why it waits"),
    ("texts/waiting.txt", "\n", "\nqsOk\n", "texts/waiting.txt:2: qsok is named now, or gone: take the line out"),
    ("src/EditForm.ui", 'name="Name"', 'name="City"', "src/EditForm.ui:1: no table has the text EditForm.City.Caption"),
]


class CheckTexts(unittest.TestCase):
    def faults(self, files):
        with tempfile.TemporaryDirectory() as folder:
            for name, content in files.items():
                path = Path(folder, name)
                path.parent.mkdir(parents=True, exist_ok=True)
                path.write_text(content, encoding="utf-8")
            return sum(check_texts.find_faults(Path(folder)), [])

    def test_sound_texts_have_no_faults(self):
        self.assertEqual(self.faults(SOUND), [])

    def test_each_fault_is_found(self):
        for name, old, new, message in FAULTS:
            with self.subTest(message):
                self.assertIn(old, SOUND[name])
                self.assertIn(message, self.faults(SOUND | {name: SOUND[name].replace(old, new)}))


if __name__ == "__main__":
    unittest.main()
