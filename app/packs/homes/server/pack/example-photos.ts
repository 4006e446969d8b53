// The example's homes have no photographs: they are drawn, each in its own colours.
import type { App } from '#core/server/app.ts';
import type { Table } from '#core/shared/records.ts';
import { documentFiling } from '#book/documents/server/door.ts';

/** Sky, wall, roof, door and garden. */
type Colours = readonly [sky: string, wall: string, roof: string, door: string, garden: string];
const looks: readonly Colours[] = [
  ['#cfe3f1', '#f3ead8', '#7b4f3a', '#2f5d62', '#7fa36b'],
  ['#f3d9c4', '#dfe7ec', '#46586b', '#a8452f', '#8a9f5f'],
  ['#d5e6e0', '#c98f6a', '#4d3b36', '#27343f', '#6f9a72'],
  ['#e4dff0', '#fbf6ec', '#8a8f98', '#c08a2e', '#93b06a'],
];

const box = (x: number, y: number, width: number, height: number, fill: string): string =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" fill="${fill}"/>`;
const pane = (x: number, y: number, width = 120, height = 130): string =>
  `${box(x - 8, y - 8, width + 16, height + 16, '#fff')}${box(x, y, width, height, '#9fc0d3')}${box(x + width / 2 - 3, y, 6, height, '#fff')}${box(x, y + height / 2 - 3, width, 6, '#fff')}`;
const tree = (x: number, y: number, size: number, fill: string): string =>
  `${box(x - 7, y, 14, size, '#7a5b43')}<circle cx="${x}" cy="${y}" r="${size * 0.62}" fill="${fill}"/><circle cx="${x + size * 0.4}" cy="${y + size * 0.3}" r="${size * 0.42}" fill="${fill}"/>`;
const picture = (content: string): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="800" viewBox="0 0 1200 800">${content}</svg>`;

function front([sky, wall, roof, door, garden]: Colours): string {
  const garage = `${box(760, 420, 260, 210, wall)}<path d="M735 430 890 335 1045 430z" fill="${roof}"/>${box(795, 480, 190, 150, '#fff')}${[0, 1, 2].map((row) => box(805, 492 + row * 46, 170, 36, '#e3e6e8')).join('')}`;
  const house = `${box(290, 360, 480, 270, wall)}<path d="M250 375 530 185 810 375z" fill="${roof}"/>${box(660, 205, 46, 100, roof)}${pane(340, 430)}${pane(620, 430, 100)}${box(505, 455, 84, 175, door)}<circle cx="574" cy="548" r="6" fill="#f4e3b0"/>`;
  const path = `<path d="M505 630h84l90 170H420z" fill="#d8d2c6"/>`;
  return picture(
    `${box(0, 0, 1200, 800, sky)}<circle cx="1010" cy="150" r="58" fill="#fff" opacity=".75"/><path d="M0 560q300-90 620-20t580-30v290H0z" fill="${garden}" opacity=".55"/>${box(0, 625, 1200, 175, garden)}${tree(150, 450, 180, garden)}${garage}${house}${path}${tree(1110, 520, 110, garden)}`,
  );
}

function livingRoom([sky, wall, roof, door, garden]: Colours): string {
  const sofa = `<rect x="150" y="480" width="520" height="150" rx="26" fill="${door}"/><rect x="120" y="540" width="580" height="110" rx="24" fill="${door}" opacity=".85"/>${box(150, 650, 20, 34, roof)}${box(650, 650, 20, 34, roof)}`;
  const view = `${box(190, 120, 440, 280, '#fff')}${box(204, 134, 412, 252, sky)}<path d="M204 330q120-60 230-20t182-20v96H204z" fill="${garden}"/>${box(406, 134, 8, 252, '#fff')}`;
  const lamp = `${box(826, 330, 8, 330, '#57504a')}<path d="M780 330h100l-24-90h-52z" fill="#f6e2b3"/>`;
  const table = `<ellipse cx="430" cy="712" rx="190" ry="26" fill="${roof}"/>`;
  const shelf = `${box(930, 230, 190, 430, roof)}${[0, 1, 2].map((row) => box(944, 246 + row * 140, 162, 120, wall)).join('')}${[0, 1, 2, 3].map((book) => box(956 + book * 26, 296, 18, 70, [door, garden, sky, '#fff'][book]!)).join('')}`;
  return picture(`${box(0, 0, 1200, 660, wall)}${box(0, 660, 1200, 140, '#c9a880')}${view}${sofa}${lamp}${shelf}${table}`);
}

function garden([sky, wall, roof, , green]: Colours): string {
  const fence = Array.from({ length: 20 }, (_, at) => box(at * 62 + 4, 400, 50, 150, wall)).join('');
  const deck = `${box(0, 660, 1200, 140, '#b98f67')}${[0, 1, 2].map((row) => box(0, 694 + row * 36, 1200, 4, roof)).join('')}`;
  const seats = `<ellipse cx="600" cy="640" rx="150" ry="24" fill="${roof}"/>${box(592, 640, 16, 80, roof)}${box(390, 610, 90, 16, roof)}${box(390, 540, 14, 150, roof)}${box(720, 610, 90, 16, roof)}${box(796, 540, 14, 150, roof)}`;
  return picture(
    `${box(0, 0, 1200, 800, sky)}${tree(230, 270, 170, green)}${tree(980, 250, 200, green)}${fence}${box(0, 540, 1200, 130, green)}${deck}${seats}`,
  );
}

/** Gives a home that has no photo three of them. */
export async function drawPhotos(app: App, type: Table, id: string, at: number): Promise<void> {
  if ((await app.store.find('document', { entityId: id })).length) return;
  const colours = looks[at % looks.length]!;
  const rooms = { 'From the street': front, 'Living room': livingRoom, Garden: garden };
  const order: string[] = [];
  for (const [name, draw] of Object.entries(rooms)) {
    const document = { entityType: type, entityId: id, filename: `${name}.svg`, mimeType: 'image/svg+xml' };
    order.push((await app.use(documentFiling).file(document, Buffer.from(draw(colours)), { docCategory: 'Images' })).id);
  }
  await app.store.patch(type, id, { photoOrder: order } as object);
}
