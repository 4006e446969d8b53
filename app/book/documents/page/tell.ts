import { atWork } from '#core/page/at-work.ts';
import { on } from '#core/page/handlers.ts';

type Teller = (title: string, msg?: string) => void;
const teller =
  (kind: 'success' | 'error' | 'info' | 'warning'): Teller =>
  (title, msg) =>
    void on.showToast({ kind, title, msg: msg || undefined });

export const tell: Record<'done' | 'failed' | 'info' | 'warning', Teller> = {
  done: teller('success'),
  failed: teller('error'),
  info: teller('info'),
  warning: teller('warning'),
};

/** Says that work runs for as long as it does. */
export async function whileSaying<Result>(title: string, work: Promise<Result>): Promise<Result> {
  const id = on.showToast({ kind: 'loading', title, persistent: true });
  try {
    return await work;
  } finally {
    on.dismissToast(id);
  }
}

/** Shows on a button that its work runs. */
export async function whilePressed<Result>(control: HTMLButtonElement, label: string, work: Promise<Result>): Promise<Result> {
  const done = atWork(control, label);
  try {
    return await work;
  } finally {
    done();
  }
}
