/** How long the page works on a list before keys and drawing get their turn. */
const sliceMs = 6;

/** For loops over many rows: called in each round, it gives keys and drawing their turn when one is due. */
export function makePause(): () => Promise<void> | undefined {
  let since = performance.now();
  return () => {
    if (performance.now() - since < sliceMs) return undefined;
    return new Promise((next) => {
      setTimeout(() => {
        since = performance.now();
        next();
      });
    });
  };
}

/**
 * Takes in a list that the server writes with its rows on lines of their own, while it comes and in steps that never
 * hold up a key. `key` names the list in an answer of a single line.
 */
export async function readLongList<Row>(answer: Response, key: string, take: (rows: Row[]) => void): Promise<void> {
  const reader = answer.body?.pipeThrough(new TextDecoderStream()).getReader();
  const pause = makePause();
  let text = '';
  let inList = false;
  for (let piece = await reader?.read(); piece && !piece.done; piece = await reader?.read()) {
    text += piece.value;
    const end = text.lastIndexOf('\n');
    if (end < 0) continue;
    const from = inList ? 0 : text.indexOf('\n') + 1;
    inList = true;
    const lines = text.slice(from, end).replace(/,\s*$/, '');
    if (lines) take(JSON.parse(`[${lines}]`) as Row[]);
    text = text.slice(end + 1);
    await pause();
  }
  if (!inList) take((JSON.parse(text) as { [key: string]: Row[] })[key] ?? []);
}
