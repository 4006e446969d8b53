/** Opens the wizard that sets up an event with its page. */
export async function _zvEventSetup(): Promise<void> {
  await (await import('./index.ts')).openWizard();
}
