/** Where the page keeps something: for every window of this browser, or for this one until it closes. */
type Place = 'localStorage' | 'sessionStorage';

/** What this browser keeps for the page. A full or forbidden storage costs the memory of it, never the action. */
export function kept(key: string, place: Place = 'localStorage'): string | null {
  try {
    return window[place].getItem(key);
  } catch {
    return null;
  }
}

export function keep(key: string, value: string, place: Place = 'localStorage'): void {
  try {
    window[place].setItem(key, value);
  } catch (error) {
    console.warn(`[page] ${key} could not be kept:`, error);
  }
}
