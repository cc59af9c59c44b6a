import type { Browser, BrowserContext, CDPSession } from '@playwright/test';

interface ReusableContext {
  context: BrowserContext;
  /** The server's address and the kind of device, as JSON. Only a journey with the same ones can use this context. */
  like: string;
  lent: boolean;
  journeys: number;
}

/** A context is closed after this number of journeys, because its process uses half a gigabyte of memory by then. */
const MAX_JOURNEYS = 25;
/**
 * How long to wait until a context is empty, in milliseconds. Sometimes the browser never reports that a page is
 * closed.
 */
const CLEANING_TIMEOUT_MS = 20_000;

/**
 * Browser contexts that several journeys use one after the other. Between two journeys, all data is deleted, but the
 * browser keeps the compiled code of the app. So the app starts twice as fast as in a new context.
 */
export class ReusableContexts {
  private readonly all: ReusableContext[] = [];

  async borrow(browser: Browser, like: string): Promise<BrowserContext> {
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

  async giveBack(context: BrowserContext, address: string) {
    const kept = this.all.find((one) => one.context === context);
    if (!kept) return;
    if (++kept.journeys === MAX_JOURNEYS) {
      this.all.splice(this.all.indexOf(kept), 1);
      return context.close();
    }

    const emptied = this.deleteAllData(context, address).then(() => true);
    let patience: NodeJS.Timeout | undefined;
    const late = new Promise<false>((done) => (patience = setTimeout(done, CLEANING_TIMEOUT_MS, false)));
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

  private async deleteAllData(context: BrowserContext, address: string): Promise<void> {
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
    await closeUnknownWindows(device);
    await context.clearCookies();
    await device.send('Storage.clearDataForOrigin', { origin: address, storageTypes: 'all' });
    await device.detach();
  }
}

/**
 * Closes windows that the last journey was just opening, and that Playwright doesn't know yet. They contain a copy of
 * its session storage. In such a window, the next journey would start without being signed in.
 */
async function closeUnknownWindows(device: CDPSession): Promise<void> {
  const { targetInfo: own } = await device.send('Target.getTargetInfo');
  const { targetInfos } = await device.send('Target.getTargets');
  for (const { type, targetId, browserContextId } of targetInfos) {
    if (type !== 'page' || targetId === own.targetId || browserContextId !== own.browserContextId) continue;
    // The window may already be closed.
    await device.send('Target.closeTarget', { targetId }).catch(() => undefined);
  }
}
