import sharp from 'sharp'; import { join } from 'node:path'; import { readdirSync } from 'node:fs';
const folder = '/work/trees/looks/out/looks';
const look = process.argv[2], per = Number(process.argv[3] ?? 4), width = Number(process.argv[4] ?? 780);
const order = process.argv[5] ? process.argv[5].split(',') : readdirSync(folder).filter((f) => f.endsWith(`-${look}.png`) && !f.startsWith('sheet')).map((f) => f.slice(0, -look.length - 5)).sort();
let n = 0;
for (let i = 0; i < order.length; i += per) {
  const names = order.slice(i, i + per);
  const tiles = await Promise.all(names.map((m) => sharp(join(folder, `${m}-${look}.png`)).resize({ width }).toBuffer({ resolveWithObject: true })));
  const h = Math.max(...tiles.map((t) => t.info.height)), cols = per > 8 ? 4 : per > 4 ? 3 : 2;
  await sharp({ create: { width: cols * (width + 6), height: Math.ceil(tiles.length / cols) * (h + 6), channels: 3, background: '#f0f' } }).composite(tiles.map((t, k) => ({ input: t.data, left: (k % cols) * (width + 6), top: Math.floor(k / cols) * (h + 6) }))).png().toFile(`/work/trees/looks/out/sheets/${look}-${String(n).padStart(2, '0')}.png`);
  console.log(`${look}-${String(n++).padStart(2, '0')}: ${names.join(' ')}`);
}
