export function base64OfText(text: string): string {
  return btoa(Array.from(new TextEncoder().encode(text), (byte) => String.fromCharCode(byte)).join(''));
}

/** Words for a header of a mail: as they are where that is safe, else encoded in pieces short enough for a line. */
export function headerWords(text: string): string {
  if (/^[ -~]{0,200}$/.test(text) && !text.includes('=?')) return text;
  const pieces = text.replace(/\s+/g, ' ').match(/.{1,11}/gu) ?? [];
  return pieces.map((piece) => `=?UTF-8?B?${base64OfText(piece)}?=`).join('\r\n ');
}

/** A person and their address for a header: a comma in the name begins nobody else. */
export function headerPerson({ name, email }: { name: string; email: string }): string {
  const words = /[",;:<>()@[\]\\.]/.test(name) && /^[ -~]*$/.test(name) ? `"${name.replace(/["\\]/g, '\\$&')}"` : headerWords(name);
  return name ? `${words} <${email}>` : email;
}
