import sharp from 'sharp';
const [to, ...names] = process.argv.slice(2); const w = 390;
const tiles = await Promise.all(names.map((n) => sharp(`/work/trees/looks/out/phone/${n}.png`).resize({ width: w }).toBuffer({ resolveWithObject: true })));
const cut = await Promise.all(tiles.map(async (t) => t.info.height > 1300 ? sharp(t.data).extract({ left: 0, top: 0, width: w, height: 1300 }).toBuffer({ resolveWithObject: true }) : t));
const h = Math.max(...cut.map((t) => t.info.height));
await sharp({ create: { width: cut.length * (w + 10), height: h, channels: 3, background: '#f0f' } }).composite(cut.map((t, i) => ({ input: t.data, left: i * (w + 10), top: 0 }))).png().toFile(`/work/trees/looks/out/phone/sheet-${to}.png`);
