import { DestroyRef, inject, Service, signal, type Type } from '@angular/core';
import { Router } from '@angular/router';
import type { ModalLoader, PageLoader } from '@app/shared/modal.service';
import type { IonNav } from '@ionic/angular/ion-nav';

/**
 * Controls the pages beside a table. The first page has actions for the whole table. The details of a selected member
 * open on top of it.
 */
@Service()
export class RightPaneService {
  private readonly router = inject(Router);
  /** Whether a page is open on top of the first one. On small screens, it covers the table. */
  readonly isOpen = signal(false);
  /** Closes the page on top. It is only set if this page needs to ask first, or if a caller waits for its result. */
  closeTopPage?: () => Promise<unknown>;
  /** The current attempt to close the page. It is kept so that a double click doesn't ask twice. */
  private closing?: Promise<unknown>;
  private pageStack?: IonNav;
  private topPage?: unknown;
  /**
   * The last change of the page stack. Each change waits for the one before, because the stack can't handle several at
   * a time.
   */
  private lastChange: Promise<unknown> = Promise.resolve();

  /** Registers a function that is called before another page replaces this one. Call it in the page's constructor. */
  confirmBeforeReplacing(closePage: () => Promise<unknown>): void {
    this.closeTopPage = closePage;
    inject(DestroyRef).onDestroy(() => {
      if (this.closeTopPage === closePage) {
        this.closeTopPage = undefined;
      }
    });
  }

  setPageStack(pageStack: IonNav | undefined): void {
    this.pageStack = pageStack;
    this.topPage = undefined;
    this.isOpen.set(false);
  }

  /** Sets the first page, on top of which all others open. */
  setRootPage<Inputs extends object>(page: PageLoader<Inputs>, inputs: NoInfer<Inputs>): Promise<void> {
    return this.queueStackChange(async (pageStack) => {
      this.topPage = undefined;
      const component = await page();
      await pageStack.setRoot(component, inputs, { animated: false });
    });
  }

  /** Opens a page and replaces the one that was opened before. */
  openPage<Inputs extends object, Result>(
    page: ModalLoader<Inputs, Result>,
    inputs: NoInfer<Inputs>,
  ): Promise<void>;
  openPage<Inputs extends object>(page: PageLoader<Inputs>, inputs: NoInfer<Inputs>): Promise<void>;
  openPage(page: () => Promise<Type<unknown>>, inputs: object): Promise<void> {
    this.isOpen.set(true);
    return this.queueStackChange(async (pageStack) => {
      if (await pageStack.canGoBack()) {
        await pageStack.popToRoot({ animated: false });
      }
      this.topPage = page;
      const component = await page();
      await pageStack.push(component, inputs, { animated: false });
    });
  }

  isShowing(page: unknown): boolean {
    return this.topPage === page;
  }

  /** Returns to the first page. */
  returnToFirstPage(): Promise<void> {
    this.isOpen.set(false);
    return this.queueStackChange(async (pageStack) => {
      this.topPage = undefined;
      if (await pageStack.canGoBack()) {
        await pageStack.popToRoot({ animated: false });
      }
    });
  }

  /** Handles the browser's back button. */
  async handleBackButton(): Promise<void> {
    if (this.closeTopPage) {
      await this.askToCloseTopPage();
    } else {
      await this.returnToFirstPage();
    }
  }

  /**
   * Whether the person is leaving the table in a way that closes it: with the browser’s back button, or to one of these
   * pages. All other ways leave it open, so no changes are lost.
   */
  isTableClosing(closingPages: RegExp): boolean {
    const navigation = this.router.currentNavigation();
    const nextUrl = navigation?.finalUrl?.toString() ?? '';
    return navigation?.trigger === 'popstate' || closingPages.test(nextUrl);
  }

  /** Returns false if the page beside the table has unsaved changes and the person wants to keep editing. */
  async canLeave(): Promise<boolean> {
    await this.askToCloseTopPage();
    const isStillOpen = !!this.closeTopPage;
    return !isStillOpen;
  }

  private askToCloseTopPage(): Promise<unknown> {
    if (!this.closing) {
      this.closing = Promise.resolve(this.closeTopPage?.()).finally(() => {
        this.closing = undefined;
      });
    }
    return this.closing;
  }

  /** Whether only the first page is open. Waits until all changes of the stack are complete. */
  async isFirstPageOnly(): Promise<boolean> {
    await this.lastChange;
    const hasOtherPages = await this.pageStack?.canGoBack();
    return !hasOtherPages;
  }

  /** Changes the page stack when all earlier changes are complete. */
  private queueStackChange(changeStack: (pageStack: IonNav) => Promise<void>): Promise<void> {
    const change = this.lastChange.then(() => (this.pageStack ? changeStack(this.pageStack) : undefined));
    // A failed change must not stop the next one.
    this.lastChange = change.catch(() => undefined);
    return change;
  }
}
