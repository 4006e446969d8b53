/** What this browser keeps for the page. A full or forbidden storage costs the memory of it, never the action. */
export function kept(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

export function keep(key: string, value: string): void {
  try {
    localStorage.setItem(key, value);
  } catch (error) {
    console.warn(`[page] ${key} could not be kept:`, error);
  }
}
