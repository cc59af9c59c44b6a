import type { Browser, BrowserContext, CDPSession } from '@playwright/test';

interface Kept {
  context: BrowserContext;
  /** The server's address and the kind of device. */
  like: string;
  lent: boolean;
  journeys: number;
}

/** A process that has shown more of them holds half a gigabyte. */
const MOST = 25;
/** Now and then a browser never says that a page is closed. */
const PATIENCE = 20_000;

/**
 * Contexts that go from one journey to the next, emptied of all but the app's own files. The browser keeps these compiled:
 * in a new context, starting the app costs twice as much.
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
      // Nobody waits for these any more.
      void Promise.allSettled([emptied, context.close()]);
    }
  }

  private async empty(context: BrowserContext, address: string): Promise<void> {
    const used = context.pages();
    await context.setOffline(false);
    await context.unrouteAll({ behavior: 'ignoreErrors' });
    // First the new one: with its last page, the browser would end the process that has the code.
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
 * Windows that the last page was just opening, which aren't among the context's pages yet. They have a copy of its session:
 * the next journey would begin there, signed out.
 */
async function closeOthers(device: CDPSession): Promise<void> {
  const { targetInfo: own } = await device.send('Target.getTargetInfo');
  const { targetInfos } = await device.send('Target.getTargets');
  for (const { type, targetId, browserContextId } of targetInfos) {
    if (type !== 'page' || targetId === own.targetId || browserContextId !== own.browserContextId) continue;
    // It may have closed by itself.
    await device.send('Target.closeTarget', { targetId }).catch(() => undefined);
  }
}
