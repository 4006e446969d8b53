import { strToU8, zipSync } from 'fflate';

/** A PDF with one line of text on each page. */
export function pdfOf(...pages: string[]): Buffer {
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, at) => `${4 + 2 * at} 0 R`).join(' ')}] >>`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    ...pages.flatMap((text, at) => {
      const drawn = `BT /F 12 Tf 72 720 Td (${text}) Tj ET`;
      return [
        `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Resources << /Font << /F 3 0 R >> >> /Contents ${5 + 2 * at} 0 R >>`,
        `<< /Length ${drawn.length} >>\nstream\n${drawn}\nendstream`,
      ];
    }),
  ];
  let file = '%PDF-1.4\n';
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [at, object] of objects.entries()) {
    table += `${String(file.length).padStart(10, '0')} 00000 n \n`;
    file += `${at + 1} 0 obj\n${object}\nendobj\n`;
  }
  return Buffer.from(`${file}${table}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`, 'latin1');
}

export function zipOf(parts: { [name: string]: string }): Buffer {
  return Buffer.from(zipSync(Object.fromEntries(Object.entries(parts).map(([name, text]) => [name, strToU8(text)]))));
}

/** PDFs that may not be changed, with all their objects encrypted: one runs nothing, and one has a script on its page. */
export const sealedPdfs: { quiet: Buffer<ArrayBuffer>; scripted: Buffer<ArrayBuffer> } = {
  quiet: Buffer.from(
    `
    JVBERi0xLjUKJb/3ov4KMSAwIG9iago8PCAvUGFnZXMgMyAwIFIgL1R5cGUgL0NhdGFsb2cgPj4KZW5kb2JqCjIgMCBvYmoKPDwgL1R5cGUgL09ialN0bSAvTGVuZ3RoID
    kwIC9GaWx0ZXIgL0ZsYXRlRGVjb2RlIC9OIDIgL0ZpcnN0IDkgPj4Kc3RyZWFtCvz9iJeWPLJS/MKNQ2UMCqKSBWin/ELJJwrzbOAa4+5cY50fyn+2Vwdez8KW1SMG7dF+
    X/Ah/sPZlfSZJESGG7z5NW/BhUdduSmGSmLJMxchxDWztjz4VxHcImVuZHN0cmVhbQplbmRvYmoKNSAwIG9iago8PCAvRmlsdGVyIC9TdGFuZGFyZCAvTGVuZ3RoIDQwIC
    9PIDxkOGE4MWYyZjc1NmIwM2YwZTc3NjM3NjYwN2RjNjdjMDk4NTMxYWMzZTUxZjZlNWNmMGZjMTQ3M2IxY2UwOTc1PiAvUCAtNCAvUiAyIC9VIDw5NWYxZGNhNzliZGQ5
    NDZiODU1MjMxYTBlMTg0NGVjOGE2YzA1MjBhNjgzYzQzOWI3NmNmM2VkZjk1MmIyNmJlPiAvViAxID4+CmVuZG9iago2IDAgb2JqCjw8IC9UeXBlIC9YUmVmIC9MZW5ndG
    ggMzcgL0ZpbHRlciAvRmxhdGVEZWNvZGUgL0RlY29kZVBhcm1zIDw8IC9Db2x1bW5zIDQgL1ByZWRpY3RvciAxMiA+PiAvVyBbIDEgMiAxIF0gL1Jvb3QgMSAwIFIgL1Np
    emUgNyAvSUQgWzw0NzhjYmI3Y2RhYWY4ODQzYjE2NGE2MWRkMzk3ZjcxNT48MzE0MTU5MjY1MzU4OTc5MzIzODQ2MjY0MzM4MzI3OTU+XSAvRW5jcnlwdCA1IDAgUiA+Pg
    pzdHJlYW0KeJxjYgACJkYGfgYmBgZDEOsQiMXAyPSf4dd/JgbGcwwAK4kE2wplbmRzdHJlYW0KZW5kb2JqCnN0YXJ0eHJlZgo0NTgKJSVFT0YK
    `,
    'base64',
  ),
  scripted: Buffer.from(
    `
    JVBERi0xLjUKJb/3ov4KMSAwIG9iago8PCAvUGFnZXMgMyAwIFIgL1R5cGUgL0NhdGFsb2cgPj4KZW5kb2JqCjIgMCBvYmoKPDwgL1R5cGUgL09ialN0bSAvTGVuZ3RoID
    EyMiAvRmlsdGVyIC9GbGF0ZURlY29kZSAvTiAyIC9GaXJzdCA5ID4+CnN0cmVhbQr8/YiXljyyUvzCjUNlDAqikgVop/xCyScK82zgGuPuXGOdH8p/tlcHXs/CltUjBu3R
    fl/wIf7DGQl4fSoBU6WpwIwOyAn3hDfZtHlFQiQGL5ZztTG7aEA7rfzSwBoOhTmntt4puwlOChTHwT1bquaH7MMhnvej+YoKPmVuZHN0cmVhbQplbmRvYmoKNSAwIG9iag
    o8PCAvRmlsdGVyIC9TdGFuZGFyZCAvTGVuZ3RoIDQwIC9PIDxkOGE4MWYyZjc1NmIwM2YwZTc3NjM3NjYwN2RjNjdjMDk4NTMxYWMzZTUxZjZlNWNmMGZjMTQ3M2IxY2Uw
    OTc1PiAvUCAtNCAvUiAyIC9VIDw5NWYxZGNhNzliZGQ5NDZiODU1MjMxYTBlMTg0NGVjOGE2YzA1MjBhNjgzYzQzOWI3NmNmM2VkZjk1MmIyNmJlPiAvViAxID4+CmVuZG
    9iago2IDAgb2JqCjw8IC9UeXBlIC9YUmVmIC9MZW5ndGggMzYgL0ZpbHRlciAvRmxhdGVEZWNvZGUgL0RlY29kZVBhcm1zIDw8IC9Db2x1bW5zIDQgL1ByZWRpY3RvciAx
    MiA+PiAvVyBbIDEgMiAxIF0gL1Jvb3QgMSAwIFIgL1NpemUgNyAvSUQgWzw0NzhjYmI3Y2RhYWY4ODQzYjE2NGE2MWRkMzk3ZjcxNT48MzE0MTU5MjY1MzU4OTc5MzIzOD
    Q2MjY0MzM4MzI3OTU+XSAvRW5jcnlwdCA1IDAgUiA+PgpzdHJlYW0KeJxjYgACJkYGfgYmBgZDEOsQiMXAyPSfUfo/kHWOAQAldQP8CmVuZHN0cmVhbQplbmRvYmoKc3Rh
    cnR4cmVmCjQ5MQolJUVPRgo=
    `,
    'base64',
  ),
};
