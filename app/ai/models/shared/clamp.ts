/** A content that is no text is a provider's list of blocks: it is neither counted nor cut. */
interface Message {
  content?: unknown;
}
export interface Clamped<Kept extends Message> {
  system: string;
  messages: Kept[];
  trimmed: boolean;
  /** Characters cut from the system text, and from the last message. What earlier messages lost counts in neither. */
  systemCut: number;
  promptCut: number;
}

/** The input budget of a model whose window nobody knows, in characters. */
export const _AI_HEAVY_BUDGET = 90_000;
const floors = { earlier: 200, system: 4000, last: 2000 };

export function _aiContentLen(content: unknown): number {
  return typeof content === 'string' ? content.length : 0;
}

export function inputChars(system: string | undefined, messages: readonly Message[]): number {
  return messages.reduce((sum, { content }) => sum + _aiContentLen(content), system?.length ?? 0);
}

/** Fits a request to a budget of characters: earlier messages give way first, then the system text, the question last. */
export function _clampAiRequest<Kept extends Message>(
  system: string | undefined,
  messages: readonly Kept[],
  budget: number = _AI_HEAVY_BUDGET,
): Clamped<Kept> {
  const whole = system ?? '';
  const total = inputChars(whole, messages);
  if (total <= budget) return { system: whole, messages: [...messages], trimmed: false, systemCut: 0, promptCut: 0 };

  // The margin is for the markers.
  let excess = total - Math.max(2000, budget - 1000);
  function shorten(text: string, floor: number, mark = 'trimmed'): { text: string; cut: number } {
    const cut = Math.max(0, Math.min(excess, text.length - floor));
    excess -= cut;
    return { cut, text: cut ? `${text.slice(0, -cut).toWellFormed()}\n…[${mark} ${cut} chars to fit token budget]` : text };
  }
  function shortened(message: Kept, floor: number): { message: Kept; cut: number } {
    if (typeof message.content !== 'string') return { message, cut: 0 };
    const { text, cut } = shorten(message.content, floor);
    return { message: { ...message, content: text }, cut };
  }
  const earlier = messages.slice(0, -1).map((message) => shortened(message, floors.earlier));
  const context = shorten(whole, floors.system, 'context trimmed');
  const last = messages.slice(-1).map((message) => shortened(message, floors.last));
  const kept = [...earlier, ...last].map(({ message }) => message);
  return { system: context.text, messages: kept, trimmed: true, systemCut: context.cut, promptCut: last[0]?.cut ?? 0 };
}
