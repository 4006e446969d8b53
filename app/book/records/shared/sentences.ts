/** Between two sentences; `Dr. Berg`, `J. Berg` and `Co. KG` go on. */
const end = /(?<=[.!?])(?<!(?<![\p{L}\p{N}])(?:Dr|Mr|Mrs|Ms|Prof|St|\p{Lu})\.)(?<!(?<!\p{L})Co\.(?=\s+KG))\s+(?=[\p{Lu}“"(])/u;

export function sentencesOf(text: string): string[] {
  return text ? text.split(end) : [];
}
