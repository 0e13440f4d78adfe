# Draws the model of the DXF drawing "in" as "in.png", at 96 dpi on white. Status 3: a package is missing.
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

# A text takes what its own face lacks from the next one. Behind the usual one comes that which has most of the
# drawing's letters.
entities = document.entitydb.query("TEXT MTEXT ATTRIB")
texts = (getattr(entity, "text", "") or entity.dxf.get("text", "") for entity in entities)
letters = sorted({ord(letter) for text in texts for letter in text if letter > "\u02ff"})[:500]
families = ["DejaVu Sans"]
if letters:
    pattern = "sans-serif:charset=" + " ".join(f"{letter:x}" for letter in letters)
    match = subprocess.run(["fc-match", "-f", "%{family[0]}", pattern], capture_output=True, text=True)
    families.append(match.stdout)
ownFamilies = FontProperties.get_family
FontProperties.get_family = lambda face: [*ownFamilies(face), *families]

matplotlib.rcParams["figure.figsize"] = 16, 16
qsave(document.modelspace(), "in.png", bg="#FFFFFF", fg="#000000", dpi=96)
