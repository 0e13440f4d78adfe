# Draws the DXF drawing "in" as "in.png", on white and of its own size: its model, else its first page.
import io
import re
import subprocess

import ezdxf
from ezdxf import recover
from ezdxf.addons.drawing import Frontend, RenderContext
from ezdxf.addons.drawing import text as drawn_text
from ezdxf.addons.drawing.config import Configuration
from ezdxf.addons.drawing.matplotlib import MatplotlibBackend
from ezdxf.addons.drawing.properties import LayoutProperties
from ezdxf.tools.text import text_wrap
from ezdxf.units import InsertUnits, conversion_factor
from matplotlib.figure import Figure
from matplotlib.font_manager import FontProperties

with open("in", "rb") as drawing:
    content = drawing.read()
# Of letters by their codes the package reads only large digits, and none that continue in the next piece of a text.
content = re.sub(rb"(\\U(?:\+[0-9A-Fa-f]{0,3})?)(\r?\n *[13]\r?\n)", rb"\2\1", content)
content = re.sub(rb"\\U\+[0-9A-Fa-f]{4}", lambda letter: letter[0].upper(), content)
content = re.sub(rb"(?<!\\)\\~", rb"\\U+00A0", content)  # a blank that breaks no line
isBinary = content.startswith(b"AutoCAD Binary DXF")
document = ezdxf.readfile("in") if isBinary else recover.read(io.BytesIO(content))[0]


def wrap(text, width, measure):
    """Lines, which the package would also break at such blanks"""
    lines = text_wrap(text.replace("\u00a0", "\ue000"), width, lambda part: measure(part.replace("\ue000", "\u00a0")))
    return [line.replace("\ue000", "\u00a0") for line in lines]


drawn_text.text_wrap = wrap

if document.entitydb.query("IMAGE PDFUNDERLAY DWFUNDERLAY DGNUNDERLAY OLE2FRAME"):
    with open("lost", "w") as mark:
        mark.write("pictures")
for picture in document.entitydb.query("IMAGE"):
    picture.destroy()  # newer versions would open whatever file it names, or else write that name
for hatch in document.entitydb.query("HATCH"):
    if gradient := hatch.gradient:  # the package draws it in the entity's colour, which is black as a rule
        hatch.set_solid_fill(rgb=[(a + b) // 2 for a, b in zip(gradient.color1, gradient.color2)])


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
context = RenderContext(document)
context.set_current_layout(layout)  # anew, since at first it knows no line types, and its layers get none
colours = LayoutProperties.from_layout(layout)
colours.set_colors("#FFFFFF", "#000000")
figure = Figure(dpi=300)
axes = figure.add_axes((0, 0, 1, 1))
pointsPerMillimetre = 72 / 25.4
config = Configuration.defaults().with_changes(lineweight_scaling=pointsPerMillimetre)
Frontend(context, MatplotlibBackend(axes, adjust_figure=False), config).draw_layout(layout, layout_properties=colours)


def inches_per_unit():
    """None: the drawing does not tell. Without a unit it is in inches or millimetres, unless that makes it tiny."""
    if layout.is_any_paperspace:
        return {0: 1, 1: 1 / 25.4}.get(layout.dxf.plot_paper_units)
    try:
        units = InsertUnits(document.header.get("$INSUNITS", 0))
        guesses = units == InsertUnits.Unitless
        if guesses:
            units = InsertUnits.Millimeters if document.header.get("$MEASUREMENT", 1) else InsertUnits.Inches
        inches = conversion_factor(units, InsertUnits.Inches)
        return None if guesses and max(sides) * inches < 1 else inches
    except (TypeError, ValueError):
        return None


# Up to 4800 pixels a side. What no press prints at its size, like the plan of a house, comes as a sheet. So do the lines
# of all that is larger than a sheet, or they would be too thin to see.
sheet, largest, finest = 16, 200, 1200
sides = [abs(end - start) for start, end in (axes.get_xlim(), axes.get_ylim())]
scale = inches_per_unit()
if not scale or max(sides) * scale > largest:
    scale = sheet / max(sides)
resolution = min(int(4800 / (max(sides) * scale)), finest)
drawn = max(resolution, 300)
figure.set_size_inches([max(side * scale * resolution, 1) / drawn for side in sides])
figure.savefig("in.png", dpi=drawn, facecolor="#FFFFFF", pil_kwargs={"dpi": (resolution, resolution)})
