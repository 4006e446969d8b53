// A process of its own: the auditing tool is large, keeps state in its modules and works hard for half a minute.
import type { LighthouseResult } from '../shared/site-audit.ts';
import type { LocalJob } from './runner.ts';

const screens = {
  desktop: { mobile: false, width: 1350, height: 940, deviceScaleFactor: 1, disabled: false },
  mobile: { mobile: true, width: 412, height: 823, deviceScaleFactor: 1.75, disabled: false },
};
/** A desktop is measured on a cable and not as a phone in the country. */
const cable = {
  rttMs: 40,
  throughputKbps: 10_240,
  cpuSlowdownMultiplier: 1,
  requestLatencyMs: 0,
  downloadThroughputKbps: 0,
  uploadThroughputKbps: 0,
};

async function audit({ url, strategy, program, proxy, limitMs }: LocalJob): Promise<LighthouseResult | undefined> {
  const missing = (what: string) => (): never => {
    throw new Error(`${what} is not installed. Run "npm install" in the folder of zovira with its optional packages.`);
  };
  const { default: lighthouse } = await import('lighthouse').catch(missing('The page-audit tool (lighthouse)'));
  const { default: puppeteer } = await import('puppeteer-core').catch(missing('The driver of the browser (puppeteer-core)'));
  // Chromium refuses to start as root with its sandbox.
  const rootFlags = process.getuid?.() === 0 ? ['--no-sandbox'] : [];
  const guarded = [`--proxy-server=${proxy}`, '--proxy-bypass-list=<-loopback>', '--disable-quic'];
  const args = ['--disable-gpu', '--disable-dev-shm-usage', ...guarded, ...rootFlags];
  const browser = await puppeteer.launch({ executablePath: program, headless: true, args });
  const limit = setTimeout(() => void browser.close(), limitMs);
  try {
    const result = await lighthouse(url, {
      port: Number(/:(\d+)\//.exec(browser.wsEndpoint())?.[1] ?? 9222),
      output: 'json',
      logLevel: 'error',
      onlyCategories: ['performance', 'accessibility', 'best-practices', 'seo'],
      formFactor: strategy,
      screenEmulation: screens[strategy],
      ...(strategy === 'desktop' && { throttling: cable }),
    });
    return result?.lhr as LighthouseResult | undefined;
  } finally {
    clearTimeout(limit);
    await browser.close().catch(() => {});
  }
}

audit(JSON.parse(process.argv[2] ?? '{}') as LocalJob).then(
  (lhr) => process.send?.({ categories: lhr?.categories, audits: lhr?.audits, runtimeError: lhr?.runtimeError }, () => process.exit()),
  (error: unknown) => process.send?.({ error: error instanceof Error ? error.message : String(error) }, () => process.exit()),
);
