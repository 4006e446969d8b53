import { fullYear } from '../shared/full-year.ts';

/**
 * Browsers tell of a changed day or time after each key of it, as of January 1 on the way to January 16. Whoever listens hears
 * of it once it is left, entered or picked from the calendar.
 */
const types = /^(?:date|time|datetime-local|month)$/;
let byKey = false;
let waiting: HTMLInputElement | undefined;
let isLeft = false;
/** Between a press of the mouse and its click nothing may be drawn anew, or the click is lost. */
let isPressing = false;

/** Fields of which a part is still missing. To whoever reads one it looks empty, so nobody is told of it. */
const unfinished = new WeakSet<EventTarget>();
const lacksPart = (field: HTMLInputElement): boolean => types.test(field.type) && field.validity.badInput;

function tell(): void {
  const field = waiting;
  [waiting, isLeft] = [undefined, false];
  // Who types the year as "26" means no year of the first century.
  const [, year] = /^00(\d\d)-/.exec(field?.value ?? '') ?? [];
  if (field && year) field.value = field.value.replace(/^\d+/, String(fullYear(year)));
  if (field && lacksPart(field)) unfinished.add(field);
  else field?.dispatchEvent(new Event('change', { bubbles: true }));
}
const tellOfLeft = (): void => void (isLeft && tell());

function hear<Type extends keyof WindowEventMap>(type: Type, listener: (event: WindowEventMap[Type]) => void): void {
  addEventListener(type, listener, { capture: true });
}

function pressed({ key, target }: KeyboardEvent): void {
  if (key === 'Escape') waiting = undefined;
  else if (key === 'Enter') tell();
  else if (target instanceof HTMLInputElement) {
    // What a key changes is told before anything else happens.
    byKey = true;
    setTimeout(() => (byKey = false));
  }
}
hear('keydown', pressed);
hear('keypress', pressed);

hear('change', (event) => {
  const { target, isTrusted } = event;
  if (!isTrusted || !byKey || !(target instanceof HTMLInputElement) || !types.test(target.type)) return;
  event.stopImmediatePropagation();
  waiting = target;
});

hear('pointerdown', () => (isPressing = true));
hear('click', tellOfLeft);
/** What is saved would lack the day or time that is half typed: the browser says first what is missing. */
hear('click', (press) => {
  const form =
    press.target instanceof Element && press.target.closest('.btn.primary, [type=submit]')?.closest('dialog, form, .editing, .card');
  const half = form && [...form.querySelectorAll('input')].find((field) => lacksPart(field) && field.checkVisibility());
  if (!half) return;
  press.preventDefault();
  press.stopImmediatePropagation();
  half.reportValidity();
});
for (const end of ['pointerup', 'pointercancel'] as const)
  hear(end, () => {
    isPressing = false;
    setTimeout(tellOfLeft);
  });
hear('focusout', ({ target }) => {
  // Its last parts may have been emptied since, of which no browser tells.
  if (target instanceof HTMLInputElement && unfinished.delete(target)) waiting ??= target;
  isLeft = waiting !== undefined;
  // A field that is drawn anew is left too; its listeners must not draw in the middle of that.
  if (!isPressing) queueMicrotask(tellOfLeft);
});
