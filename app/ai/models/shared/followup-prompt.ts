export interface FollowupFacts {
  contact?: { firstName?: string; lastName?: string; company?: string; jobTitle?: string } | null;
  company?: { companyName?: string; name?: string } | null;
  /** The body and the subject of the mail that is followed up. */
  parentEml?: string;
  parentSubject?: string;
  history?: readonly { subject?: string; sentAt?: string }[];
  intent?: string;
}

const system = `You write brief, professional follow-up emails for sales outreach.
- Two to four sentences at most.
- A conversational tone, neither stiff nor salesy.
- Refer to the earlier email naturally where you can.
- End with a soft ask: a question, or a next step that takes little effort.
- No greeting line and no sign-off, only the body paragraphs.
- Plain text, no HTML.
- Give the body alone, with no preamble or remarks.`;

function earlierSends(history: NonNullable<FollowupFacts['history']>): string[] {
  const day = (at = ''): string => (Number.isNaN(Date.parse(at)) ? 'unknown date' : new Date(at).toLocaleDateString());
  const sends = history.slice(0, 5).map(({ subject, sentAt }, place) => `${place + 1}. ${subject || '(no subject)'} (${day(sentAt)})`);
  return history.length ? [`Emails sent to them so far: ${history.length}`, ...sends] : [];
}

/** What asks a model for the body of one short follow-up. */
export function buildFollowupPrompt(facts: FollowupFacts): { system: string; prompt: string } {
  const { contact, company, parentEml, parentSubject, history = [], intent } = facts;
  const name = [contact?.firstName, contact?.lastName].filter(Boolean).join(' ') || 'unknown';
  const lines = [
    `Recipient: ${name} at ${company?.companyName || company?.name || contact?.company || 'their company'}`,
    contact?.jobTitle && `Their role: ${contact.jobTitle}`,
    parentSubject && `Previous subject: "${parentSubject}"`,
    parentEml && `Previous email:\n---\n${parentEml.slice(0, 1500)}\n---`,
    ...earlierSends(history),
    intent && `Intent: ${intent}`,
    'Write a brief follow-up that refers to the earlier email and asks whether they had time to consider it. Body paragraphs only.',
  ];
  return { system, prompt: lines.filter(Boolean).join('\n') };
}
