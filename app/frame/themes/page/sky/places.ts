import { picture, type PlaceKey } from './journey.ts';
import { seeded } from './random.ts';

const { width, height } = picture;

type Context = OffscreenCanvasRenderingContext2D;
type Paint = (context: Context) => void;

/** A soft disc of light, its colour given as red, green and blue. */
export function blob(context: Context, x: number, y: number, r: number, colour: string, a: number): void {
  const light = context.createRadialGradient(x, y, 0, x, y, r);
  light.addColorStop(0, `rgba(${colour},${a})`);
  light.addColorStop(0.5, `rgba(${colour},${a * 0.38})`);
  light.addColorStop(1, `rgba(${colour},0)`);
  context.fillStyle = light;
  context.fillRect(x - r, y - r, r * 2, r * 2);
}

function ramp(context: Context, along: CanvasGradient, length: number, start: number, end: number): void {
  const stops: [number, number][] = [
    [0, 0],
    [start / 2, 0.4],
    [start, 1],
    [length - end, 1],
    [length - end / 2, 0.4],
    [length, 0],
  ];
  for (const [at, alpha] of stops) along.addColorStop(at / length, `rgba(0,0,0,${alpha})`);
  context.fillStyle = along;
  context.fillRect(0, 0, width, height);
}

/** Thins a picture toward its four sides: a glow that reached one would end in a hard edge. */
function feather(context: Context, isHome: boolean): void {
  context.globalCompositeOperation = 'destination-in';
  const side = isHome ? 150 : 240;
  ramp(context, context.createLinearGradient(0, 0, width, 0), width, side, side);
  ramp(context, context.createLinearGradient(0, 0, 0, height), height, 170, isHome ? 50 : 170);
  context.globalCompositeOperation = 'source-over';
}

/** A planet that runs off the bottom, its air lit from behind. */
function paintHome(context: Context): void {
  const [x, y, r] = [width * 0.56, height + 620, 980];
  blob(context, x - 220, y - r, 620, '56,120,220', 0.3);
  const air = context.createRadialGradient(x, y, r - 6, x, y, r + 90);
  air.addColorStop(0, 'rgba(150,205,255,0.85)');
  air.addColorStop(0.08, 'rgba(86,156,240,0.4)');
  air.addColorStop(1, 'rgba(40,90,200,0)');
  context.fillStyle = air;
  context.fillRect(0, 0, width, height);
  const ground = context.createRadialGradient(x - 260, y - r + 40, 40, x, y, r);
  ground.addColorStop(0, '#1d4f86');
  ground.addColorStop(0.35, '#0d2a52');
  ground.addColorStop(1, '#050d1e');
  context.fillStyle = ground;
  context.beginPath();
  context.arc(x, y, r, 0, Math.PI * 2);
  context.fill();
  context.save();
  context.clip();
  const random = seeded(7);
  for (let count = 0; count < 70; count += 1) {
    const angle = -Math.PI / 2 + (random() - 0.5) * 1.3;
    const out = r - 12 - random() * 230;
    context.save();
    context.translate(x + Math.cos(angle) * out, y + Math.sin(angle) * out);
    context.rotate(angle + Math.PI / 2);
    context.scale(3.4, 0.5);
    blob(context, 0, 0, 24 + random() * 46, '190,220,255', 0.1);
    context.restore();
  }
  context.restore();
}

/** Clouds of gas along a bent line, with lanes of dust before them. */
function nebula(seed: number, colours: string[]): Paint {
  return (context) => {
    const random = seeded(seed);
    const spot = (spread: number): [number, number] => {
      const along = random();
      const bend = Math.sin(along * Math.PI * 1.4 + seed) * 130;
      return [width * (0.2 + along * 0.6), height * 0.5 + bend + (random() + random() - 1) * spread];
    };
    context.globalCompositeOperation = 'lighter';
    for (let count = 0; count < 150; count += 1)
      blob(context, ...spot(330), 70 + random() * 190, colours[count % colours.length] ?? '', 0.045 + random() * 0.05);
    context.globalCompositeOperation = 'destination-out';
    for (let count = 0; count < 46; count += 1) blob(context, ...spot(240), 26 + random() * 90, '0,0,0', 0.28);
    context.globalCompositeOperation = 'lighter';
    for (let count = 0; count < 26; count += 1) {
      const [x, y] = spot(300);
      blob(context, x, y, 12 + random() * 16, '255,240,230', 0.2);
      blob(context, x, y, 2 + random() * 2, '255,255,255', 1);
    }
  };
}

/** A spiral of stars, seen from the side. */
function paintGalaxy(context: Context): void {
  const random = seeded(31);
  context.translate(width * 0.52, height * 0.48);
  context.rotate(-0.42);
  context.scale(1, 0.4);
  context.globalCompositeOperation = 'lighter';
  blob(context, 0, 0, 520, '96,110,220', 0.22);
  blob(context, 0, 0, 190, '255,214,170', 0.75);
  for (let count = 0; count < 3600; count += 1) {
    const along = random() ** 0.7;
    const angle = (count % 2) * Math.PI + along * 7.2 + (random() + random() - 1) * 0.7;
    const out = 40 + along * 520;
    const colour = random() < 0.12 ? '255,150,190' : random() < 0.4 ? '255,235,210' : '150,185,255';
    const [x, y] = [Math.cos(angle) * out, Math.sin(angle) * out];
    if (count % 9 === 0) blob(context, x, y, 34 + random() * 50, colour, 0.07);
    else blob(context, x, y, 1.4 + random() * 2.6, colour, 0.6 * (1.1 - along));
  }
  context.resetTransform();
}

/** A giant with bands of cloud, its rings before and behind it. */
function paintRings(context: Context): void {
  const r = 170;
  const half = (from: number): void => {
    for (let ring = 0; ring < 46; ring += 1) {
      const out = r * (1.32 + ring * 0.022);
      context.strokeStyle = `rgba(226,206,176,${ring === 24 || ring === 25 ? 0.03 : 0.1 + 0.22 * Math.abs(Math.sin(ring * 1.7))})`;
      context.lineWidth = 3.4;
      context.beginPath();
      context.ellipse(0, 0, out, out * 0.24, 0, from, from + Math.PI);
      context.stroke();
    }
  };
  context.translate(width * 0.6, height * 0.46);
  blob(context, 0, 0, 520, '190,140,90', 0.16);
  context.rotate(-0.3);
  half(Math.PI);
  context.save();
  context.beginPath();
  context.arc(0, 0, r, 0, Math.PI * 2);
  context.clip();
  const bands = context.createLinearGradient(0, -r, 0, r);
  for (const [at, colour] of ['#8a6a4c', '#c9a57a', '#b08659', '#dcbd92', '#a97c52', '#cfa878', '#7d5c40'].entries())
    bands.addColorStop(at / 6, colour);
  context.fillStyle = bands;
  context.fillRect(-r, -r, r * 2, r * 2);
  const shade = context.createRadialGradient(-r * 0.5, -r * 0.45, r * 0.2, 0, 0, r * 1.05);
  shade.addColorStop(0, 'rgba(4,6,15,0)');
  shade.addColorStop(0.6, 'rgba(4,6,15,0.45)');
  shade.addColorStop(1, 'rgba(4,6,15,0.95)');
  context.fillStyle = shade;
  context.fillRect(-r, -r, r * 2, r * 2);
  context.restore();
  half(0);
  context.resetTransform();
}

const paints: Record<PlaceKey, Paint> = {
  home: paintHome,
  veil: nebula(3, ['120,70,220', '40,120,210', '210,70,160', '60,170,190']),
  spiral: paintGalaxy,
  giant: paintRings,
  ember: nebula(11, ['220,90,70', '200,60,120', '230,150,80', '90,70,180']),
};

export function paintPlace(key: PlaceKey): OffscreenCanvas {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('no picture can be drawn here');
  paints[key](context);
  feather(context, key === 'home');
  return canvas;
}
