/** The address that opens a new message in the system's mail program. */
export function mailtoAddress({ to = '', subject, body }: { to?: string; subject: string; body: string }): string {
  return `mailto:${encodeURIComponent(to)}?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`;
}
