/** How this computer's clock differs from the world's in winter and in summer. Where both are alike, two clocks show the same time. */
export function clockOffsets(): string {
  const year = new Date().getFullYear();
  return [0, 6].map((month) => new Date(year, month, 1).getTimezoneOffset()).join(' ');
}
