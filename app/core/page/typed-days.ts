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

function tell(): void {
  const field = waiting;
  [waiting, isLeft] = [undefined, false];
  field?.dispatchEvent(new Event('change', { bubbles: true }));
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
for (const end of ['pointerup', 'pointercancel'] as const)
  hear(end, () => {
    isPressing = false;
    setTimeout(tellOfLeft);
  });
hear('focusout', () => {
  isLeft = waiting !== undefined;
  // A field that is drawn anew is left too; its listeners must not draw in the middle of that.
  if (!isPressing) queueMicrotask(tellOfLeft);
});
