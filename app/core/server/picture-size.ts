export interface Size {
  width: number;
  height: number;
}

/** As the picture shows, turned the way it was taken. Throws when the bytes are no picture. */
export async function sizeOfPicture(bytes: Buffer): Promise<Size | null> {
  const { default: sharp } = await import('sharp');
  const { width, height } = await sharp(bytes)
    .metadata()
    .then(({ autoOrient }) => autoOrient);
  return width && height ? { width, height } : null;
}

/** The size of a picture that stands in its own address; null for any other, and for drawings, which have none. */
export async function sizeInAddress(source: string): Promise<Size | null> {
  const [head] = /^data:image\/(?!svg)[\w.+-]+;base64,/i.exec(source) ?? [];
  return head ? sizeOfPicture(Buffer.from(source.slice(head.length), 'base64')).catch(() => null) : null;
}
