/** A shooting star: where it began, its speed in pixels a second, and how long it lives. */
export interface Shot {
  x: number;
  y: number;
  speedX: number;
  speedY: number;
  born: number;
  life: number;
  trail: number;
}

const between = (least: number, most: number): number => least + Math.random() * (most - least);

/** Seconds until the next one may come. */
export const pauseAfterShot = (): number => between(16, 54);

export function shoot(now: number, width: number, height: number): Shot {
  const angle = (Math.random() < 0.5 ? 0.28 : 2.86) + between(-0.25, 0.25);
  const speed = between(720, 1240);
  return {
    x: width * between(0.12, 0.88),
    y: height * between(0.04, 0.46),
    speedX: Math.cos(angle) * speed,
    speedY: Math.abs(Math.sin(angle) * speed) + 60,
    born: now,
    life: between(0.75, 1.35),
    trail: between(110, 240),
  };
}

export function drawShot(context: OffscreenCanvasRenderingContext2D, { x, y, speedX, speedY, born, life, trail }: Shot, now: number): void {
  const age = now - born;
  const headX = x + speedX * age;
  const headY = y + speedY * age;
  const part = trail / Math.hypot(speedX, speedY);
  const line = context.createLinearGradient(headX, headY, headX - speedX * part, headY - speedY * part);
  line.addColorStop(0, `rgba(255,255,255,${Math.sin((Math.PI * age) / life) * 0.9})`);
  line.addColorStop(1, 'transparent');
  context.globalAlpha = 1;
  context.strokeStyle = line;
  context.lineWidth = 1.6;
  context.beginPath();
  context.moveTo(headX, headY);
  context.lineTo(headX - speedX * part, headY - speedY * part);
  context.stroke();
}
