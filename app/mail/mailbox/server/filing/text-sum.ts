/**
 * Tells whether a heap of texts is the same as another, in whatever order each was made: a text that is added changes
 * the sum, and once it is taken out again the sum is what it was.
 */
export class TextSum {
  private high = 0;
  private low = 0;

  add(text: string, times: 1 | -1 = 1): void {
    let [a, b] = [0x2545f491, 0x4f6cdd1d];
    for (let at = 0; at < text.length; at += 1) {
      const code = text.charCodeAt(at);
      a = Math.imul(a ^ code, 0x9e3779b1);
      b = Math.imul(b ^ code, 0x5f356495);
    }
    this.high = (this.high + times * mixed(a, b)) | 0;
    this.low = (this.low + times * mixed(b, a)) | 0;
  }
  toString(): string {
    return [this.high, this.low].map((half) => (half >>> 0).toString(36)).join('-');
  }
}

/** Without it, texts of one form would cancel one another out. */
function mixed(a: number, b: number): number {
  const once = Math.imul(a ^ (a >>> 15) ^ b, 0x85ebca6b);
  return Math.imul(once ^ (once >>> 13), 0xc2b2ae35) ^ (b >>> 16);
}
