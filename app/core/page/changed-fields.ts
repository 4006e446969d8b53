type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

function asDrawn(control: Control): string {
  if (!(control instanceof HTMLSelectElement)) return control.defaultValue;
  const options = [...control.options];
  return (options.find((option) => option.defaultSelected) ?? options[0])?.value ?? '';
}

/**
 * What somebody changed among the named controls of a form since it was drawn. Only that is to be saved: of the other
 * fields a colleague may have changed one meanwhile.
 */
export function changedFields(form: ParentNode): Map<string, string> {
  const controls = [...form.querySelectorAll<Control>('input[name], select[name], textarea[name]')];
  return new Map(controls.filter((control) => control.value !== asDrawn(control)).map(({ name, value }) => [name, value]));
}

/** The same for controls with ids: what was typed in those of `ids` that are not as they were drawn. */
export function changedById<Key extends string>(ids: Record<Key, string>): Partial<Record<Key, string>> {
  const entries = Object.entries<string>(ids).flatMap(([key, id]) => {
    const control = document.getElementById(id) as Control | null;
    return control && control.value !== asDrawn(control) ? [[key, control.value.trim()]] : [];
  });
  return Object.fromEntries(entries) as Partial<Record<Key, string>>;
}

/** What a form now says otherwise than when it was drawn; all of it where nobody noted that. */
export function changedSince<Form extends object>(before: Form | undefined, now: Form): Partial<Form> {
  const was = new Map(Object.entries(before ?? {}).map(([key, value]) => [key, JSON.stringify(value)]));
  const isNew = ([key, value]: [string, unknown]): boolean => !before || JSON.stringify(value) !== was.get(key);
  return Object.fromEntries(Object.entries(now).filter(isNew)) as Partial<Form>;
}

/** Whether somebody typed in a form since it was drawn. */
export function isTypedIn(form: ParentNode): boolean {
  // A box to tick reads "on", which nobody typed.
  const lines = form.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>(
    'textarea, input:not([type=search], [type=hidden], [type=checkbox], [type=radio])',
  );
  return [...lines].some((line) => line.value !== line.defaultValue);
}
