type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

function stored(place: string): [name: string, value: string][] {
  try {
    return JSON.parse(sessionStorage.getItem(place) ?? '[]') as [string, string][];
  } catch {
    return [];
  }
}

/** Keeps what is typed into a form until it is sent: a phone loads the page anew once it was out of sight for a while. */
export function keepTyped(form: HTMLFormElement, place: string): void {
  const fields = [...form.querySelectorAll<Field>(':is(input:not([type="checkbox"]), textarea, select)[name]')];
  const held = new Map(stored(place));
  for (const field of fields) field.value ||= held.get(field.name) ?? '';
  const keep = (): void => {
    // A form that was sent has left the page.
    const typed = form.isConnected ? fields.flatMap(({ name, value }) => (value ? [[name, value]] : [])) : [];
    try {
      sessionStorage.setItem(place, JSON.stringify(typed));
    } catch {
      // A private window keeps nothing.
    }
  };
  document.addEventListener('visibilitychange', keep);
  addEventListener('pagehide', keep);
}
