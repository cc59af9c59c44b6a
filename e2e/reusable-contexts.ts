import { withTimeout } from '@common/wait';
import type { Browser, BrowserContext, CDPSession } from '@playwright/test';

interface ReusableContext {
  context: BrowserContext;
  /** The server's address and the kind of device, as JSON. Only a journey with the same ones can use this context. */
  environment: string;
  isInUse: boolean;
  journeyCount: number;
}

/** A context is closed after this number of journeys, because its process uses half a gigabyte of memory by then. */
const MAX_JOURNEYS = 25;
/**
 * How long to wait until the data of a context is deleted, in milliseconds. Sometimes the browser never reports that a
 * page is closed.
 */
const CLEANING_TIMEOUT_MS = 20_000;

/**
 * Browser contexts that several journeys use one after the other. Between two journeys, all data is deleted, but the
 * browser keeps the compiled code of the app. So the app starts twice as fast as in a new context.
 */
export class ReusableContexts {
  private readonly entries: ReusableContext[] = [];

  /** Returns a context that no other journey is using, or a new one. */
  async borrow(browser: Browser, environment: string): Promise<BrowserContext> {
    const freeEntry = this.entries.find((entry) => !entry.isInUse && entry.environment === environment);
    if (freeEntry) {
      freeEntry.isInUse = true;
      return freeEntry.context;
    }
    const context = await browser.newContext();
    this.entries.push({ context, environment, isInUse: true, journeyCount: 0 });
    return context;
  }

  async giveBack(context: BrowserContext, serverUrl: string): Promise<void> {
    const entry = this.entries.find((other) => other.context === context);
    if (!entry) return;

    entry.journeyCount++;
    if (entry.journeyCount === MAX_JOURNEYS) {
      this.removeEntry(entry);
      await context.close();
      return;
    }

    const cleaning = deleteAllData(context, serverUrl);
    const isClean = await withTimeout(
      cleaning.then(() => true),
      CLEANING_TIMEOUT_MS,
      false,
    );
    if (isClean) {
      entry.isInUse = false;
    } else {
      this.removeEntry(entry);
      // Don't wait for this, so that the next journey can start.
      void Promise.allSettled([cleaning, context.close()]);
    }
  }

  private removeEntry(entry: ReusableContext): void {
    this.entries.splice(this.entries.indexOf(entry), 1);
  }
}

async function deleteAllData(context: BrowserContext, serverUrl: string): Promise<void> {
  const usedPages = context.pages();
  await context.setOffline(false);
  await context.unrouteAll({ behavior: 'ignoreErrors' });
  // Open a new page before the others are closed. When a context has no page, the browser ends its process, and the
  // compiled code is lost.
  const newPage = await context.newPage();
  for (const usedPage of usedPages) {
    await usedPage.close();
  }
  const session = await context.newCDPSession(newPage);
  await closeUnknownWindows(session);
  await context.clearCookies();
  await session.send('Storage.clearDataForOrigin', { origin: serverUrl, storageTypes: 'all' });
  await session.detach();
}

/**
 * Closes windows that the last journey was just opening, and that Playwright doesn't know yet. They contain a copy of
 * its session storage. In such a window, the next journey would start without being signed in.
 */
async function closeUnknownWindows(session: CDPSession): Promise<void> {
  const { targetInfo: currentPage } = await session.send('Target.getTargetInfo');
  const { targetInfos: targets } = await session.send('Target.getTargets');
  const otherPages = targets.filter(
    ({ type, targetId, browserContextId }) =>
      type === 'page' &&
      targetId !== currentPage.targetId &&
      browserContextId === currentPage.browserContextId,
  );
  for (const { targetId } of otherPages) {
    // The window may already be closed.
    await session.send('Target.closeTarget', { targetId }).catch(() => undefined);
  }
}
