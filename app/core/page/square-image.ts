/** Where the square is taken from a picture that is taller than wide: faces sit high. */
export interface Square {
  /** Pixels. */
  side: number;
  /** The part of the spare height that is left above. */
  above: number;
}

/** The largest square of a picture file, as large as asked for; what was transparent is white, as a JPEG needs it. Fails for what is no picture. */
export async function squareOf(file: Blob, { side, above }: Square): Promise<HTMLCanvasElement> {
  const address = URL.createObjectURL(file);
  try {
    const picture = new Image();
    picture.src = address;
    await picture.decode();
    const { naturalWidth: width, naturalHeight: height } = picture;
    const length = Math.min(width, height);
    const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side });
    const context = canvas.getContext('2d');
    if (!context || !length) throw new Error('nothing to draw');
    context.fillStyle = '#fff';
    context.fillRect(0, 0, side, side);
    context.drawImage(
      picture,
      Math.round((width - length) / 2),
      Math.max(0, Math.round((height - length) * above)),
      length,
      length,
      0,
      0,
      side,
      side,
    );
    return canvas;
  } finally {
    URL.revokeObjectURL(address);
  }
}

/** Lets the user choose a picture; undefined when they choose none. */
export function choosePicture(accept = 'image/*'): Promise<File | undefined> {
  const input = Object.assign(document.createElement('input'), { type: 'file', accept });
  return new Promise((chosen) => {
    input.addEventListener('change', () => chosen(input.files?.[0]));
    input.addEventListener('cancel', () => chosen(undefined));
    input.click();
  });
}
