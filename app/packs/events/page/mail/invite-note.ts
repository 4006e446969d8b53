import type { Followup } from '#mail/templates/shared/template.ts';

/** Tells in the template editor that the event's calendar invitation goes with the words. */
export function _wkInvNote(template?: Followup | null): void {
  const subject = document.getElementById('fuSubject');
  if (!subject) return;
  let line = document.getElementById('wkInvNote');
  if (!line) {
    line = Object.assign(document.createElement('p'), { id: 'wkInvNote', className: 'hint', hidden: true });
    (subject.closest('.field') ?? subject).after(line);
  }
  line.hidden = template?.attachInvite !== true;
  line.textContent = line.hidden
    ? ''
    : '📅 The event’s calendar invite (invite.ics) is attached when this sends, so it lands on their calendar.';
}
