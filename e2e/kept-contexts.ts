import type { Browser, BrowserContext, CDPSession } from '@playwright/test';

interface Kept {
  context: BrowserContext;
  /** The server's address and the kind of device, as JSON. */
  like: string;
  lent: boolean;
  journeys: number;
}

/** The number of journeys after which a context is closed, because its process then uses half a gigabyte. */
const MOST = 25;
/** The timeout for emptying a context, in milliseconds. Sometimes a browser never reports that a page is closed. */
const PATIENCE = 20_000;

/**
 * Browser contexts that several journeys use one after the other. Between two journeys, everything but the app's own files
 * is deleted. The browser keeps their compiled code, so the app starts twice as fast as in a new context.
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
      // The next journey doesn't wait for this.
      void Promise.allSettled([emptied, context.close()]);
    }
  }

  private async empty(context: BrowserContext, address: string): Promise<void> {
    const used = context.pages();
    await context.setOffline(false);
    await context.unrouteAll({ behavior: 'ignoreErrors' });
    // Open the new page first. The browser would end the process with the compiled code after its last page is closed.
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
 * Closes windows that the last page was just opening, which aren't among the context's pages yet. They have a copy of its
 * session storage, so the next journey could start in one of them without being signed in.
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
