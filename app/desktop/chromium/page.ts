import { once } from 'node:events';
import { shellMessages } from '#core/shared/shell.ts';
import { pageCode } from '../page-code.ts';
import { unheard, type Session } from './devtools.ts';
import { followFrames } from './frames.ts';
import { addBridge, showNotice, watchPage, type Asked, type Told } from './page-side.ts';
import type { Source } from './session.ts';
import type { ChromiumWindow, Host } from './window.ts';

/** What a window shows: one page of the browser, whatever it loads. */
export interface Page {
  readonly target: string;
  address(): string;
  /** How many documents it has shown. */
  count(): number;
  isFocused(): boolean;
  load(address: string): void;
  run(code: string): Promise<unknown>;
  setZoom(factor: number): void;
  /** Shows a notice of the system's. False while there is no document to do it. */
  notify(id: number, title: string, body: string): boolean;
}

/** The name of the scripts' world beside the page's own, where the page can't reach. */
const ownWorld = 'zovira';

interface Joining {
  bridge: boolean;
  /** Whether its first document is only the window's label, which gives way to the real one. */
  isLabelled: boolean;
}

/** Takes a page that the browser holds back, and lets it run under the rules of its window. */
export function joinPage(host: Host, window: ChromiumWindow, session: Session, target: string, { bridge, isLabelled }: Joining): Page {
  const frames = followFrames(session, target);
  const { events } = window;
  let address = window.address();
  let [count, isReady, isFocused, isLabel] = [0, false, false, isLabelled];

  const load = (to: string): void => {
    [address, isReady, isLabel] = [to, false, false];
    unheard(session.send('Page.navigate', { url: to }));
  };
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== target) return;
    // Sent any sooner, the wish for the real page would be lost.
    if (frame.url === window.label) return load(address);
    address = frame.unreachableUrl ?? frames.address(target) ?? '';
    [count, isReady] = [count + 1, false];
    if (frame.unreachableUrl) events.emit('failed', address);
  });
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId !== target) return;
    address = url;
    events.emit('turned');
  });
  session.on('Page.domContentEventFired', () => {
    // The label may have come up before anyone listened.
    if (isLabel) return load(address);
    if (!count) return;
    isReady = true;
    events.emit('turned');
  });
  session.on('Page.loadEventFired', () => {
    if (!count) return;
    events.emit('loaded');
    events.emit('turned');
  });
  session.on('Inspector.targetCrashed', () => void events.emit('crashed'));
  session.on('Runtime.consoleAPICalled', ({ args }) =>
    events.emit('said', args.map((arg) => String(arg.value ?? arg.description)).join(' ')),
  );
  session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
    if (name === 'zvTell') hear(JSON.parse(payload) as Told);
    else void answer(JSON.parse(payload) as Asked, executionContextId);
  });

  function hear(told: Told): void {
    // The first document only stands in for the real one.
    if ('focused' in told) isFocused = told.focused && count > 0;
    else if ('zoomed' in told) events.emit('zoomed', told.zoomed);
    else host.pressed(told.pressed);
  }
  async function answer({ id, message, argument }: Asked, contextId: number): Promise<void> {
    if (frames.frameOf(contextId) !== target) return;
    const said = await host.answer(message, { window, address }, argument);
    unheard(session.send('Runtime.evaluate', { expression: `zvAskAnswer(${id}, ${JSON.stringify(said)})`, contextId }));
  }

  prepare(host, session, bridge, { window, mainFrame: target, frameAddress: frames.address });
  // On a busy machine the label is complete before anyone listens, and then no event tells of it.
  unheard(session.send('Page.getFrameTree').then(({ frameTree }) => isLabel && frameTree.frame.url === window.label && load(address)));
  return {
    target,
    address: () => address,
    count: () => count,
    isFocused: () => isFocused,
    load,
    async run(expression) {
      if (!isReady) await once(events, 'turned');
      const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
        expression,
        awaitPromise: true,
        returnByValue: true,
        userGesture: true,
      });
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
      return result.value as unknown;
    },
    setZoom: (scale) =>
      unheard(session.send('Emulation.setDeviceMetricsOverride', { width: 0, height: 0, deviceScaleFactor: 0, mobile: false, scale })),
    notify(id, title, body) {
      const contextId = frames.world(ownWorld);
      if (contextId === undefined) return false;
      unheard(session.send('Runtime.evaluate', { expression: pageCode(showNotice, 'zvTell', id, title, body), contextId }));
      return true;
    },
  };
}

/** A browser can't make a drag in a page one of a file: the page offers a download instead. */
const { zvDragFile: _, ...bridged } = shellMessages;

/** Sends everything before the page may run, and waits for nothing: a page that is held back answers only afterwards. */
function prepare(host: Host, session: Session, bridge: boolean, source: Source): void {
  const rules = source.window.session as ChromiumWindow['session'];
  const now = (...sent: Promise<unknown>[]): void => sent.forEach(unheard);
  now(
    session.send('Page.enable'),
    session.send('Runtime.enable'),
    session.send('Emulation.setUserAgentOverride', { userAgent: host.userAgent }),
    session.send('Runtime.addBinding', { name: 'zvTell', executionContextName: ownWorld }),
    session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageCode(watchPage, 'zvTell'), worldName: ownWorld }),
  );
  if (bridge) {
    now(
      session.send('Runtime.addBinding', { name: 'zvAsk' }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: pageCode(addBridge, bridged, 'zvAsk') }),
    );
  }
  rules.gate(session, source);
  session.on('Target.attachedToTarget', ({ sessionId }) => {
    const inner = host.browser.session(sessionId);
    rules.gate(inner, source);
    unheard(inner.send('Runtime.runIfWaitingForDebugger'));
  });
  now(
    session.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
    session.send('Runtime.runIfWaitingForDebugger'),
  );
}
