# Draws the DXF drawing "in" as "in.png", at 300 dpi on white: its model, else its first page.
import io
import re
import subprocess

import matplotlib
from ezdxf import recover
from ezdxf.addons.drawing import text as drawn_text
from ezdxf.addons.drawing.matplotlib import qsave
from ezdxf.tools.text import text_wrap
from matplotlib.font_manager import FontProperties

with open("in", "rb") as drawing:
    content = drawing.read()
# Of letters by their codes the package reads only large digits, and none that continue in the next piece of a text.
content = re.sub(rb"(\\U(?:\+[0-9A-Fa-f]{0,3})?)(\r?\n *[13]\r?\n)", rb"\2\1", content)
content = re.sub(rb"\\U\+[0-9A-Fa-f]{4}", lambda letter: letter[0].upper(), content)
content = re.sub(rb"(?<!\\)\\~", rb"\\U+00A0", content)  # a blank that breaks no line
document, _ = recover.read(io.BytesIO(content))


def wrap(text, width, measure):
    """Lines, which the package would also break at such blanks"""
    lines = text_wrap(text.replace("\u00a0", "\ue000"), width, lambda part: measure(part.replace("\ue000", "\u00a0")))
    return [line.replace("\ue000", "\u00a0") for line in lines]


drawn_text.text_wrap = wrap

for definition in document.objects.query("IMAGEDEF"):
    definition.dxf.filename = ""  # newer versions would open whatever file it names


def find_font(letters):
    """Family and file of the installed font that has most of them"""
    pattern = "sans-serif:charset=" + " ".join(f"{ord(letter):x}" for letter in sorted(letters)[:1000])
    match = subprocess.run(["fc-match", "-f", "%{family[0]}/%{file}", pattern], capture_output=True, text=True)
    return match.stdout.split("/")[0], match.stdout.split("/")[-1]


# Most fonts that drawings name are missing, and the usual one has only letters of Europe. Older versions take what a
# font lacks from the next family; newer ones know a single file for each style of text.
families = ["DejaVu Sans"]
foreign, beside, styles = set(), set(), set()
for entity in document.entitydb.query("TEXT MTEXT ATTRIB"):
    text = set(getattr(entity, "text", "") or entity.dxf.get("text", ""))
    if letters := {letter for letter in text if letter.isalpha() and letter > "\u052f"}:
        foreign |= letters
        beside |= text
        styles.add(entity.dxf.style)
if foreign:
    families.append(find_font(foreign)[0])
    file = find_font(beside)[1]
    for style in filter(document.styles.has_entry, styles):
        document.styles.get(style).dxf.font = file
ownFamilies = FontProperties.get_family
FontProperties.get_family = lambda face: [*ownFamilies(face), *families]

layouts = [document.modelspace(), *document.layouts]
layout = next((layout for layout in layouts if len(layout)), layouts[0])
matplotlib.rcParams["figure.figsize"] = 16, 16
qsave(layout, "in.png", bg="#FFFFFF", fg="#000000", dpi=300)
