import { spawn } from 'node:child_process';

/** Hands an address to the program that the user has chosen for it. No shell reads it. */
export function openOutside(address: string): void {
  const [program, ...before] = { darwin: ['open'], win32: ['rundll32', 'url.dll,FileProtocolHandler'] }[process.platform as string] ?? [
    'xdg-open',
  ];
  spawn(program as string, [...before, address], { detached: true, stdio: 'ignore' })
    .on('error', (error) => console.error(`[shell] could not open ${address}: ${error.message}`))
    .unref();
}
