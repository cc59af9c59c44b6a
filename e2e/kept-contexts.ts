import type { Browser, BrowserContext, CDPSession } from '@playwright/test';

interface Kept {
  context: BrowserContext;
  /** The server's address and the kind of device, as JSON. Only a journey with the same ones can use this context. */
  like: string;
  lent: boolean;
  journeys: number;
}

/** A context is closed after this number of journeys, because its process uses half a gigabyte of memory by then. */
const MOST = 25;
/**
 * How long to wait until a context is empty, in milliseconds. Sometimes the browser never reports that a page is
 * closed.
 */
const PATIENCE = 20_000;

/**
 * Browser contexts that several journeys use one after the other. Between two journeys, all data is deleted, but the
 * browser keeps the compiled code of the app. So the app starts twice as fast as in a new context.
 */
export class KeptContexts {
  private readonly all: Kept[] = [];

  async lend(browser: Browser, like: string): Promise<BrowserContext> {
    let kept = this.all.find((one) => !one.lent && one.like === like);
    if (!kept) {
      kept = {
        context: await browser.newContext(),
        like,
        lent: true,
        journeys: 0,
      };
      this.all.push(kept);
    }
    kept.lent = true;
    return kept.context;
  }

  async takeBack(context: BrowserContext, address: string) {
    const kept = this.all.find((one) => one.context === context);
    if (!kept) return;
    if (++kept.journeys === MOST) {
      this.all.splice(this.all.indexOf(kept), 1);
      return context.close();
    }

    const emptied = this.empty(context, address).then(() => true);
    let patience: NodeJS.Timeout | undefined;
    const late = new Promise<false>((done) => (patience = setTimeout(done, PATIENCE, false)));
    const isEmpty = await Promise.race([emptied, late]);
    clearTimeout(patience);
    if (isEmpty) {
      kept.lent = false;
    } else {
      this.all.splice(this.all.indexOf(kept), 1);
      // Don't wait for this, so that the next journey can start.
      void Promise.allSettled([emptied, context.close()]);
    }
  }

  private async empty(context: BrowserContext, address: string): Promise<void> {
    const used = context.pages();
    await context.setOffline(false);
    await context.unrouteAll({ behavior: 'ignoreErrors' });
    // Open a new page before the others are closed. When a context has no page, the browser ends its process, and the
    // compiled code is lost.
    const page = await context.newPage();
    for (const one of used) {
      await one.close();
    }
    const device = await context.newCDPSession(page);
    await closeOthers(device);
    await context.clearCookies();
    await device.send('Storage.clearDataForOrigin', { origin: address, storageTypes: 'all' });
    await device.detach();
  }
}

/**
 * Closes windows that the last journey was just opening, and that Playwright doesn't know yet. They contain a copy of
 * its session storage. In such a window, the next journey would start without being signed in.
 */
async function closeOthers(device: CDPSession): Promise<void> {
  const { targetInfo: own } = await device.send('Target.getTargetInfo');
  const { targetInfos } = await device.send('Target.getTargets');
  for (const { type, targetId, browserContextId } of targetInfos) {
    if (type !== 'page' || targetId === own.targetId || browserContextId !== own.browserContextId) continue;
    // The window may already be closed.
    await device.send('Target.closeTarget', { targetId }).catch(() => undefined);
  }
}
