/** The bytes of an answer, no more than `most` of them: what is longer is cut off, and the sender is not heard any further. */
export async function bodyUpTo({ body }: Response, most: number): Promise<Buffer> {
  const pieces: Uint8Array[] = [];
  let bytes = 0;
  for await (const piece of body ?? []) {
    pieces.push(piece);
    if ((bytes += piece.length) >= most) break;
  }
  return Buffer.concat(pieces).subarray(0, most);
}
