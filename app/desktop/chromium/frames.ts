import type { Session } from './devtools.ts';

/** The frames of one page and the scripts' worlds in them, as the browser reports them. */
export interface Frames {
  address(frame: string): string | undefined;
  /** The frame that a script's world belongs to. */
  frameOf(context: number): string | undefined;
  /** The world of the main frame that goes by this name. */
  world(name: string): number | undefined;
}

export function followFrames(session: Session, mainFrame: string): Frames {
  const addresses = new Map<string, string>();
  const contexts = new Map<number, { frame: string; name: string }>();
  session.on('Page.frameNavigated', ({ frame }) => void addresses.set(frame.id, frame.url + (frame.urlFragment ?? '')));
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => void addresses.set(frameId, url));
  session.on('Page.frameDetached', ({ frameId }) => void addresses.delete(frameId));
  session.on('Runtime.executionContextCreated', ({ context }) => {
    const { frameId } = context.auxData as { frameId: string };
    contexts.set(context.id, { frame: frameId, name: context.name });
  });
  session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => void contexts.delete(executionContextId));
  session.on('Runtime.executionContextsCleared', () => contexts.clear());
  return {
    address: (frame) => addresses.get(frame),
    frameOf: (context) => contexts.get(context)?.frame,
    world: (name) => [...contexts].find(([, context]) => context.name === name && context.frame === mainFrame)?.[0],
  };
}
