# Draws the DXF drawing "in" as "in.png", at 96 dpi on white: its model, else its first page. Status 3: a package is missing.
import subprocess
import sys

try:
    import matplotlib
    from ezdxf import recover
    from ezdxf.addons.drawing.matplotlib import qsave
    from matplotlib.font_manager import FontProperties
except ImportError:
    sys.exit(3)

document, _ = recover.readfile("in")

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
qsave(layout, "in.png", bg="#FFFFFF", fg="#000000", dpi=96)
