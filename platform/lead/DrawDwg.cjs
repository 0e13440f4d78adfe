// Draws the model of a DWG drawing, else its first page, as SVG: node --liftoff-only DrawDwg.cjs IN OUT. The package
// that reads the file, @mlightcad/libredwg-web, is looked for in NODE_PATH. Status 3: there is nothing to see.
const fs = require('fs');
const path = require('path');

const longestSide = 1536; // pixels: 16 inches
const descent = 0.3; // of letters, in heights of capital ones
const mostShapes = 400000, deepestBlock = 16;

// ---- Geometry. A matrix is [a, b, c, d, e, f], as in SVG.

const unit = [1, 0, 0, 1, 0, 0];
const times = (m, n) => [
    m[0] * n[0] + m[2] * n[1], m[1] * n[0] + m[3] * n[1],
    m[0] * n[2] + m[2] * n[3], m[1] * n[2] + m[3] * n[3],
    m[0] * n[4] + m[2] * n[5] + m[4], m[1] * n[4] + m[3] * n[5] + m[5]];
const apply = (m, p) => ({x: m[0] * p.x + m[2] * p.y + m[4], y: m[1] * p.x + m[3] * p.y + m[5]});
const turn = angle => [Math.cos(angle), Math.sin(angle), -Math.sin(angle), Math.cos(angle), 0, 0];
const move = p => [1, 0, 0, 1, p.x, p.y];

// What lies in a plane that is seen from behind
const mirrored = entity => (entity.extrusionDirection?.z < 0 ? [-1, 0, 0, 1, 0, 0] : unit);

function arc(centre, radius, from, to, ratio = 1, tilt = 0) {
    while (to <= from + 1e-9)
        to += 2 * Math.PI;
    const steps = Math.max(8, Math.ceil((to - from) * 16)), place = times(move(centre), turn(tilt));
    return Array.from({length: steps + 1}, (_, i) => {
        const angle = from + (to - from) * i / steps;
        return apply(place, {x: radius * Math.cos(angle), y: radius * ratio * Math.sin(angle)});
    });
}

function ellipse(centre, axis, ratio, from, to) {
    return arc(centre, Math.hypot(axis.x, axis.y), from, to, ratio, Math.atan2(axis.y, axis.x));
}

// A bulge is the tangent of a quarter of the angle that the arc to the next corner spans.
function bulged(corners, closed) {
    return corners.flatMap((p, i) => {
        const q = corners[i + 1] ?? (closed ? corners[0] : null), b = p.bulge;
        if (!b || !q || (p.x === q.x && p.y === q.y))
            return [p];
        const h = (1 - b * b) / (4 * b);
        const c = {x: (p.x + q.x) / 2 - (q.y - p.y) * h, y: (p.y + q.y) / 2 + (q.x - p.x) * h};
        const steps = Math.max(2, Math.ceil(Math.abs(Math.atan(b)) * 32));
        return Array.from({length: steps}, (_, k) => {
            const m = turn(4 * Math.atan(b) * k / steps), d = apply(m, {x: p.x - c.x, y: p.y - c.y});
            return {x: c.x + d.x, y: c.y + d.y};
        });
    });
}

// Through all points, in the direction from the last to the next
function smooth(points) {
    return points.flatMap((p, i) => {
        const q = points[i + 1], before = points[i - 1] ?? p, after = points[i + 2] ?? q;
        if (!q)
            return [p];
        return Array.from({length: 12}, (_, k) => {
            const t = k / 12, a = t * t * (3 - 2 * t), b = t * (1 - t) * (1 - t) / 2, c = t * t * (t - 1) / 2;
            const mix = n => p[n] + a * (q[n] - p[n]) + b * (q[n] - before[n]) + c * (after[n] - p[n]);
            return {x: mix('x'), y: mix('y')};
        });
    });
}

// De Boor's
function spline({controlPoints, knots, degree, weights, fitPoints, fitDatum}) {
    if (!controlPoints?.length)
        return smooth(fitPoints ?? fitDatum ?? []);
    const first = knots[degree], last = knots[controlPoints.length], steps = controlPoints.length * 8;
    return Array.from({length: steps + 1}, (_, i) => {
        const at = Math.min(first + (last - first) * i / steps, last - 1e-12 * (last - first));
        let span = degree;
        while (span < controlPoints.length - 1 && at >= knots[span + 1])
            ++span;
        const row = controlPoints.slice(span - degree, span + 1).map((p, k) => {
            const w = p.weight || weights?.[span - degree + k] || 1;
            return [p.x * w, p.y * w, w];
        });
        for (let r = 1; r <= degree; ++r)
            for (let j = degree; j >= r; --j) {
                const k = j + span - degree, part = (at - knots[k]) / (knots[j + 1 + span - r] - knots[k] || 1);
                row[j] = row[j].map((value, n) => (1 - part) * row[j - 1][n] + part * value);
            }
        const [x, y, w] = row[degree];
        return {x: x / w, y: y / w};
    });
}

function hatchRing(boundary) {
    if (boundary.vertices)
        return bulged(boundary.vertices, true);
    return (boundary.edges ?? []).filter(Boolean).flatMap(edge => {
        if (edge.type === 1)
            return [edge.start, edge.end];
        if (edge.type === 4)
            return spline(edge);
        const clockwise = edge.isCCW === false || edge.isCCW === 0;
        const [from, to] = clockwise ? [-edge.endAngle, -edge.startAngle] : [edge.startAngle, edge.endAngle];
        const points = edge.type === 2 ? arc(edge.center, edge.radius, from, to)
                                       : ellipse(edge.center, edge.end, edge.lengthOfMinorAxis, from, to);
        return clockwise ? points.reverse() : points;
    });
}

// The lines of one direction, as far as they lie within the rings
function* hatchLines(rings, {angle, base, offset, dashLengths}) {
    const back = times(turn(-angle), move({x: -base.x, y: -base.y})), there = times(move(base), turn(angle));
    const step = apply(turn(-angle), offset), bends = rings.map(ring => ring.map(p => apply(back, p)));
    const heights = bends.flat().map(p => p.y / step.y);
    const lowest = Math.ceil(heights.reduce((a, b) => Math.min(a, b), Infinity));
    const highest = Math.floor(heights.reduce((a, b) => Math.max(a, b), -Infinity));
    if (!(highest - lowest < 5000)) // also when they do not move on
        return;

    const period = (dashLengths ?? []).reduce((sum, dash) => sum + Math.abs(dash), 0);
    const piece = (from, to, y) => [apply(there, {x: from, y}), apply(there, {x: to, y})];
    for (let number = lowest; number <= highest; ++number) {
        const y = number * step.y, crossings = [];
        for (const ring of bends)
            ring.forEach((p, i) => {
                const q = ring[(i + 1) % ring.length];
                if (p.y <= y !== q.y <= y)
                    crossings.push(p.x + (q.x - p.x) * (y - p.y) / (q.y - p.y));
            });
        crossings.sort((a, b) => a - b);
        for (let i = 0; i + 1 < crossings.length; i += 2) {
            const [from, to] = [crossings[i], crossings[i + 1]];
            if (!(period > 0) || (to - from) / period > 2000) {
                yield piece(from, to, y);
                continue;
            }
            const start = number * step.x;
            for (let at = start + Math.floor((from - start) / period) * period; at < to;)
                for (const dash of dashLengths) {
                    const end = at + Math.abs(dash);
                    if (dash >= 0 && end >= from && at <= to)
                        yield piece(Math.max(at, from), Math.min(end, to), y);
                    at = end;
                }
        }
    }
}

// ---- Colours and texts

const hex = channels => '#' + channels.map(v => Math.round(v).toString(16).padStart(2, '0')).join('');

// The format's own palette. Its 7 is the opposite of the page.
function indexed(index) {
    const first = [[0, 0, 0], [255, 0, 0], [255, 255, 0], [0, 255, 0], [0, 255, 255], [0, 0, 255], [255, 0, 255],
                   [0, 0, 0], [128, 128, 128], [192, 192, 192]];
    if (!(index >= 10 && index < 256))
        return hex(first[index] ?? first[7]);
    if (index >= 250)
        return hex(Array(3).fill([51, 80, 105, 130, 190, 0][index - 250]));
    const value = [255, 165, 127, 76, 38][(index % 10) >> 1], low = index % 2 ? value / 2 : 0;
    const hue = (Math.floor(index / 10) - 1) / 4;
    return hex([5, 3, 1].map(shift => {
        const k = (shift + hue) % 6;
        return low + (value - low) * (1 - Math.max(0, Math.min(k, 4 - k, 1)));
    }));
}

const symbols = {c: '⌀', d: '°', p: '±'};
const plain = text => text
    .replace(/\\U\+([0-9a-f]{4})/gi, (_, code) => String.fromCharCode(parseInt(code, 16)))
    .replace(/\\P/g, '\n').replace(/\\~/g, '\u00a0')
    .replace(/\\S([^;^/#]*)[\^/#]([^;]*);/g, (_, over, under) => [over, under].filter(s => s.trim()).join('/'))
    .replace(/\\[ACFHQTWfp][^;]*;|\\[LlOoKk]/g, '').replace(/\\([\\{}])|[{}]/g, '$1')
    .replace(/%%([cdp])/gi, (_, sign) => symbols[sign.toLowerCase()]).replace(/%%[uok]/gi, '');
const escaped = text => text.replace(/[&<>]/g, c => ({'&': '&amp;', '<': '&lt;', '>': '&gt;'})[c])
    .replace(/[\0-\x08\x0b-\x1f\ufffe\uffff]/g, '');

// In heights of capital letters. Only Asian letters are that wide.
const widthOf = text => [...text].reduce((sum, c) => sum + (c > '\u2e80' ? 1.35 : 0.85), 0);

function wrapped(text, width) {
    return text.split('\n').flatMap(paragraph => {
        const lines = [''];
        for (const word of paragraph.match(/[\u2e80-\uffff]|[^\s\u2e80-\uffff]+\s*|\s+/g) ?? []) {
            if (width > 0 && lines.at(-1) && widthOf(lines.at(-1) + word.trimEnd()) > width)
                lines.push('');
            lines[lines.length - 1] += word;
        }
        return lines;
    });
}

// ---- The drawing

class Drawing {
    shapes = [];
    left = Infinity;
    right = -Infinity;
    bottom = Infinity;
    top = -Infinity;

    constructor({tables, header}) {
        const byName = entries => new Map(entries.map(entry => [entry.name?.toUpperCase(), entry]));
        this.layers = byName(tables.LAYER.entries);
        this.blocks = byName(tables.BLOCK_RECORD.entries);
        this.lineTypes = byName(tables.LTYPE.entries);
        this.dashScale = header?.LTSCALE || 1;
    }

    // False: it is no place on a page.
    Grow(points) {
        if (!points.every(p => Math.abs(p.x) < 1e15 && Math.abs(p.y) < 1e15))
            return false;
        for (const {x, y} of points) {
            this.left = Math.min(this.left, x);
            this.right = Math.max(this.right, x);
            this.bottom = Math.min(this.bottom, y);
            this.top = Math.max(this.top, y);
        }
        return true;
    }

    AddPath(rings, matrix, style) {
        const placed = rings.filter(ring => ring.length).map(ring => ring.map(p => apply(matrix, p)));
        const scale = Math.sqrt(Math.abs(matrix[0] * matrix[3] - matrix[1] * matrix[2]));
        if (placed.length && this.Grow(placed.flat()))
            this.shapes.push({...style, rings: placed, scale});
    }

    // Anchor: 0 to 2, from left to right. Height: where the place is, from 0 for the bottom to 1 for the top. The
    // bottom is the last baseline, or so much below it.
    AddText(lines, matrix, {size, anchor = 0, height = 0, below = 0, colour}) {
        if (!(size > 0))
            return;
        const pitch = 5 / 3, all = 1 + (lines.length - 1) * pitch + below;
        lines.forEach((line, i) => {
            const y = size * (all * height - all + 1 + i * pitch), text = line.trimEnd();
            const width = widthOf(text) * size, x = -width * anchor / 2;
            if (text && this.Grow([{x, y: -y}, {x: x + width, y: -y}, {x, y: size - y}, {x: x + width, y: size - y}]
                    .map(p => apply(matrix, p))))
                this.shapes.push({text: escaped(text), matrix, y, size, anchor, colour});
        });
    }

    // A colour of its own, that of its layer, or that of the block which holds it
    ColourOf(entity, layer, outer) {
        if (entity.color !== undefined && entity.colorIndex !== 0 && entity.colorIndex !== 256)
            return hex([entity.color >> 16 & 255, entity.color >> 8 & 255, entity.color & 255]);
        const index = entity.colorIndex ?? 256;
        return index === 0 ? outer.colour : indexed(index === 256 ? Math.abs(layer?.colorIndex ?? 7) : index);
    }

    DashesOf(entity, layer) {
        const named = /^(bylayer)?$/i.test(entity.lineType ?? '') ? layer?.lineType : entity.lineType;
        const pattern = this.lineTypes.get(named?.toUpperCase())?.pattern ?? [];
        return pattern.map(dash => Math.abs(dash.elementLength) * this.dashScale * (entity.lineTypeScale || 1));
    }

    Add(entity, matrix, outer, depth) {
        const layer = entity.layer === '0' && outer.layer ? outer.layer : this.layers.get(entity.layer?.toUpperCase());
        if (entity.isVisible === false || layer?.frozen || layer?.off || this.shapes.length > mostShapes)
            return;
        const own = times(matrix, mirrored(entity)), colour = this.ColourOf(entity, layer, outer);
        const line = (points, closed = false, place = own, width = 0) =>
            this.AddPath([points], place, {colour, closed, width, dashes: this.DashesOf(entity, layer)});
        const fill = rings => this.AddPath(rings, own, {colour, closed: true, filled: true});

        switch (entity.type) {
        case 'LINE': return line([entity.startPoint, entity.endPoint], false, matrix);
        case 'POINT': return /^defpoints$/i.test(entity.layer) ? undefined : line([entity.position], true, matrix);
        case 'CIRCLE': return line(arc(entity.center, entity.radius, 0, 2 * Math.PI), true);
        case 'ARC': return line(arc(entity.center, entity.radius, entity.startAngle, entity.endAngle));
        case 'ELLIPSE':
            return line(ellipse(entity.center, entity.majorAxisEndPoint,
                                entity.axisRatio * (entity.extrusionDirection?.z < 0 ? -1 : 1), entity.startAngle,
                                entity.endAngle), false, matrix);
        case 'SPLINE': return line(spline(entity), false, matrix);
        case 'LEADER': return line(entity.vertices ?? [], false, matrix);
        case 'MLINE': return line(entity.vertices.map(corner => corner.vertex), !!(entity.flags & 2), matrix);
        case 'SOLID':
        case 'TRACE': {
            const last = entity.corner4 ?? entity.corner3;
            return fill([[entity.corner1, entity.corner2, last, entity.corner3]]);
        }
        case '3DFACE':
            return line([entity.corner1, entity.corner2, entity.corner3, entity.corner4 ?? entity.corner3], true,
                        matrix);
        case 'LWPOLYLINE':
        case 'POLYLINE2D':
        case 'POLYLINE3D': {
            const closed = !!(entity.flag & (entity.type === 'LWPOLYLINE' ? 0x201 : 1));
            const corners = entity.vertices, flat = entity.type === 'POLYLINE3D' ? matrix : own;
            const width = entity.constantWidth || entity.startWidth || corners[0]?.startWidth;
            return line(bulged(corners, closed), closed, flat, width);
        }
        case 'HATCH': {
            const rings = entity.boundaryPaths.map(hatchRing).filter(ring => ring.length > 2);
            if (entity.solidFill || entity.gradientFlag)
                return fill(rings);
            for (const direction of entity.definitionLines ?? [])
                for (const piece of hatchLines(rings, direction)) {
                    this.AddPath([piece], own, {colour});
                    if (this.shapes.length > mostShapes)
                        return;
                }
            return;
        }
        case 'TEXT':
        case 'ATTRIB': {
            const text = entity.text?.startPoint ? entity.text : entity;
            const {halign = 0, valign = 0, textHeight: size} = text;
            const place = halign || valign ? text.endPoint : text.startPoint;
            const anchor = {1: 1, 2: 2, 4: 1}[halign] ?? 0, height = halign === 4 ? 0.5 : [0, 0, 0.5, 1][valign];
            const below = valign === 1 ? descent : 0;
            const at = halign === 3 || halign === 5 ? text.startPoint : place; // stretched between two points
            const stretch = [text.xScale || 1, 0, 0, 1, 0, 0];
            return this.AddText([plain(text.text ?? '')],
                                times(own, times(times(move(at), turn(text.rotation || 0)), stretch)),
                                {size, anchor, height, below, colour});
        }
        case 'MTEXT': {
            const {insertionPoint, direction, textHeight: size, rectWidth} = entity;
            const corner = entity.attachmentPoint - 1;
            const angle = direction ? Math.atan2(direction.y, direction.x) : entity.rotation || 0;
            return this.AddText(wrapped(plain(entity.text ?? ''), rectWidth / size),
                                times(matrix, times(move(insertionPoint), turn(angle))),
                                {size, anchor: corner % 3, height: [1, 0.5, 0][Math.floor(corner / 3)], below: descent,
                                 colour});
        }
        case 'MULTILEADER': {
            for (const section of entity.leaderSections ?? [])
                for (const {vertices} of section.leaderLines)
                    line([...vertices, section.lastLeaderLinePoint].filter(Boolean), false, matrix);
            const {textContent, textAnchor, textHeight: size, textRotation, textWidth} = entity;
            return textContent && textAnchor &&
                this.AddText(wrapped(plain(textContent), textWidth / size),
                             times(matrix, times(move(textAnchor), turn(textRotation || 0))),
                             {size, height: 1, colour});
        }
        case 'DIMENSION': return this.AddBlock(entity.name, matrix, {colour, layer}, depth);
        case 'INSERT': {
            const {insertionPoint, xScale, yScale, rotation, attribs = []} = entity;
            const place = times(own, times(move(insertionPoint), turn(rotation || 0)));
            const columns = Math.min(entity.columnCount || 1, 1000), rows = Math.min(entity.rowCount || 1, 1000);
            for (let i = 0; i < columns * rows; ++i) {
                const cell = {x: i % columns * entity.columnSpacing || 0,
                              y: Math.floor(i / columns) * entity.rowSpacing || 0};
                const scaled = times(place, times(move(cell), [xScale, 0, 0, yScale, 0, 0]));
                this.AddBlock(entity.name, scaled, {colour, layer}, depth);
            }
            for (const attribute of attribs.filter(one => !(one.flags & 1))) // the others are hidden
                this.Add(attribute, matrix, {colour, layer}, depth);
        }
        }
    }

    // What a damaged entity lacks costs only that entity.
    AddBlock(name, matrix, outer, depth = 0) {
        const block = this.blocks.get(name?.toUpperCase()), {x = 0, y = 0} = block?.basePoint ?? {};
        if (block && depth < deepestBlock)
            for (const entity of block.entities)
                try {
                    this.Add(entity, times(matrix, move({x: -x, y: -y})), outer, depth + 1);
                } catch (error) {
                    console.error(entity.type, error.message);
                }
    }

    ToSvg() {
        const margin = 4, width = this.right - this.left, height = this.top - this.bottom;
        const scale = longestSide / Math.max(width, height, 1e-9);
        const size = [width, height].map(side => Math.ceil(side * scale) + 2 * margin).join(' ');
        const round = value => +value.toFixed(2);
        const place = p => `${round((p.x - this.left) * scale)} ${round((this.top - p.y) * scale)}`;
        const draw = shape => {
            if (shape.text !== undefined) {
                const {matrix: m, y, colour} = shape;
                const linear = [m[0], -m[1], -m[2], m[3]].map(value => (value * scale).toPrecision(6)).join(' ');
                return `<text transform="matrix(${linear} ${place({x: m[4], y: m[5]})})" y="${y}" fill="${colour}" ` +
                    `font-size="${shape.size * 1.37}" text-anchor="${['start', 'middle', 'end'][shape.anchor]}">` +
                    `${shape.text}</text>`;
            }
            const data = shape.rings.map(ring => `M${ring.map(place).join('L')}${shape.closed ? 'Z' : ''}`).join('');
            if (shape.filled)
                return `<path d="${data}" fill="${shape.colour}" stroke="none"/>`;
            const pixels = shape.scale * scale, dashes = (shape.dashes ?? []).map(dash => round(dash * pixels));
            const seen = dashes.length > 1 && dashes.reduce((a, b) => a + b) > 4;
            const width = round(shape.width * pixels);
            return `<path d="${data}" stroke="${shape.colour}"` +
                (width > 1 ? ` stroke-width="${width}" stroke-linecap="butt"` : '') +
                (seen ? ` stroke-dasharray="${dashes.map(dash => Math.max(dash, 1)).join(' ')}"` : '') + '/>';
        };
        const [w, h] = size.split(' ');
        return `<svg xmlns="http://www.w3.org/2000/svg" width="${w}" height="${h}" ` +
            `viewBox="${-margin} ${-margin} ${size}" font-family="sans-serif" fill="none" fill-rule="evenodd" ` +
            `stroke-linejoin="round" stroke-linecap="round">\n${this.shapes.map(draw).join('\n')}\n</svg>\n`;
    }
}

async function main([input, output]) {
    const folder = path.dirname(require.resolve('@mlightcad/libredwg-web'));
    const {LibreDwg, Dwg_File_Type} = await import(path.join(folder, 'libredwg-web.js'));
    const reader = await LibreDwg.create(path.join(folder, '../wasm/'));
    const drawing = new Drawing(reader.convert(reader.dwg_read_data(fs.readFileSync(input), Dwg_File_Type.DWG)));
    for (const name of ['*Model_Space', '*Paper_Space', '*Paper_Space0'])
        if (!drawing.shapes.length)
            drawing.AddBlock(name, unit, {colour: indexed(7)});
    if (!drawing.shapes.length)
        process.exit(3);
    fs.writeFileSync(output, drawing.ToSvg());
    process.exit(0); // the reader would keep it waiting
}

main(process.argv.slice(2)).catch(error => {
    console.error(error);
    process.exit(1);
});
