import { crc32, deflateSync } from "node:zlib";
import AdmZip from "adm-zip";

type Point = readonly [x: number, y: number, z: number];
type Triangle = readonly [Point, Point, Point];

/** The four faces of a corner of a cube: a closed body whose edges along the axes are `size` long. */
export function tetrahedron(size = 10): Triangle[] {
  const [origin, x, y, z]: Point[] = [
    [0, 0, 0],
    [size, 0, 0],
    [0, size, 0],
    [0, 0, size],
  ];
  return [
    [origin!, y!, x!],
    [origin!, x!, z!],
    [origin!, z!, y!],
    [x!, y!, z!],
  ];
}

export function binaryStl(triangles = tetrahedron()): Buffer {
  const bytes = Buffer.alloc(84 + triangles.length * 50);
  bytes.writeUInt32LE(triangles.length, 80);
  triangles.forEach((triangle, index) => {
    // The normal before the corners may be zero: readers work it out.
    triangle.flat().forEach((value, place) => {
      bytes.writeFloatLE(value, 84 + index * 50 + 12 + place * 4);
    });
  });
  return bytes;
}

export function asciiStl(triangles = tetrahedron()): string {
  const facets = triangles.map((triangle) => {
    const corners = triangle.map((point) => `      vertex ${point.join(" ")}\n`).join("");
    return `  facet normal 0 0 0\n    outer loop\n${corners}    endloop\n  endfacet\n`;
  });
  return `solid sample\n${facets.join("")}endsolid sample\n`;
}

/** Always the same, so that the same files make the same archive. */
const PACKED_AT = new Date(2020, 0, 1);

/** An archive of the given files, in this order; a name that ends in a slash is a folder. */
export function zip(files: Record<string, string | Uint8Array>, { stored = false } = {}): Buffer {
  const archive = new AdmZip({ noSort: true });
  for (const [name, content] of Object.entries(files)) {
    const entry = archive.addFile(name, Buffer.from(content as Uint8Array));
    entry.entryName = name; // adding a file tidies its name, and tests need the untidy ones too
    entry.header.time = PACKED_AT;
    if (stored) entry.header.method = 0;
  }
  return archive.toBuffer();
}

/** A 3MF package of one mesh. More members, such as thumbnails, can be added; slicers write it deflated. */
export function threeMf({
  triangles = tetrahedron(),
  metadata = {},
  members = {},
  stored = false,
}: {
  triangles?: Triangle[];
  metadata?: Record<string, string>;
  members?: Record<string, string | Uint8Array>;
  stored?: boolean;
} = {}): Buffer {
  const points = triangles.flat();
  const model = `<?xml version="1.0" encoding="UTF-8"?>
<model unit="millimeter" xmlns="http://schemas.microsoft.com/3dmanufacturing/core/2015/02">
${Object.entries(metadata)
  .map(([name, text]) => `<metadata name="${name}">${text}</metadata>`)
  .join("\n")}
<resources><object id="1" type="model"><mesh>
<vertices>${points.map(([x, y, z]) => `<vertex x="${x}" y="${y}" z="${z}"/>`).join("")}</vertices>
<triangles>${triangles.map((_, i) => `<triangle v1="${i * 3}" v2="${i * 3 + 1}" v3="${i * 3 + 2}"/>`).join("")}</triangles>
</mesh></object></resources>
<build><item objectid="1"/></build>
</model>`;
  return zip(
    { "[Content_Types].xml": CONTENT_TYPES, "_rels/.rels": RELATIONS, "3D/3dmodel.model": model, ...members },
    { stored },
  );
}

const CONTENT_TYPES = `<?xml version="1.0" encoding="UTF-8"?>
<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
<Default Extension="model" ContentType="application/vnd.ms-package.3dmanufacturing-3dmodel+xml"/>
</Types>`;

const RELATIONS = `<?xml version="1.0" encoding="UTF-8"?>
<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">
<Relationship Id="rel0" Target="/3D/3dmodel.model" Type="http://schemas.microsoft.com/3dmanufacturing/2013/01/3dmodel"/>
</Relationships>`;

/** A picture of one colour. */
export function png(width = 2, height = 2): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 2], 8); // 8 bits a channel, red green blue
  const row = Buffer.concat([Buffer.alloc(1), ...Array(width).fill(Buffer.from([200, 80, 40]))]);
  const pixels = deflateSync(Buffer.concat(Array(height).fill(row)));
  const signature = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
  return Buffer.concat([signature, chunk("IHDR", header), chunk("IDAT", pixels), chunk("IEND", Buffer.alloc(0))]);
}

function chunk(type: string, content: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type), content]);
  const length = Buffer.alloc(4);
  length.writeUInt32BE(content.length);
  const checksum = Buffer.alloc(4);
  checksum.writeUInt32BE(crc32(body));
  return Buffer.concat([length, body, checksum]);
}

/** The beginning of what a slicer writes: its header, perhaps a thumbnail, and a first move. */
export function gcode({
  thumbnail,
  comments = {},
}: {
  thumbnail?: Buffer;
  comments?: Record<string, string>;
} = {}): string {
  const lines = ["; generated by SampleSlicer 1.0"];
  if (thumbnail) {
    const text = thumbnail.toString("base64");
    const [width, height] = [thumbnail.readUInt32BE(16), thumbnail.readUInt32BE(20)];
    const rows = text.match(/.{1,78}/g) ?? [];
    lines.push(
      `; thumbnail begin ${width}x${height} ${text.length}`,
      ...rows.map((row) => `; ${row}`),
      "; thumbnail end",
    );
  }
  lines.push(...Object.entries(comments).map(([name, value]) => `; ${name} = ${value}`));
  return [...lines, "G28", "G1 X10 Y10 E0.5 F1200", ""].join("\n");
}
