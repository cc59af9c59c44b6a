import { DestroyRef, inject, Injectable, signal, type Type } from '@angular/core';
import type { ModalLoader, PageLoader } from '@app/shared/modal.service';
import type { IonNav } from '@ionic/angular/ion-nav';

/**
 * Controls the pages beside a table. The first page has actions for the whole table. The details of a selected member
 * open on top of it.
 */
@Injectable({ providedIn: 'root' })
export class RightPaneService {
  /** Whether a page is open on top of the first one. On small screens, it covers the table. */
  readonly isOpen = signal(false);
  /** Closes the page on top. It is only set if this page needs to ask first, or if a caller waits for its result. */
  wayOut?: () => Promise<unknown>;
  /** The current attempt to close the page. It is kept so that a double click doesn't ask twice. */
  private leaving?: Promise<unknown>;
  private nav?: IonNav;
  private top?: unknown;
  /**
   * The last change of the page stack. Each change waits for the one before, because the stack can't handle several at
   * a time.
   */
  private last: Promise<unknown> = Promise.resolve();

  /** Registers a function that is called before another page replaces this one. Call it in the page's constructor. */
  asksBefore(wayOut: () => Promise<unknown>): void {
    this.wayOut = wayOut;
    inject(DestroyRef).onDestroy(() => {
      if (this.wayOut === wayOut) {
        this.wayOut = undefined;
      }
    });
  }

  attach(nav: IonNav | undefined): void {
    this.nav = nav;
    this.top = undefined;
    this.isOpen.set(false);
  }

  /** Sets the first page, on top of which all others open. */
  setRootPage<Inputs extends object>(page: PageLoader<Inputs>, inputs: NoInfer<Inputs>): Promise<void> {
    return this.step(async (nav) => {
      this.top = undefined;
      await nav.setRoot(await page(), inputs, { animated: false });
    });
  }

  /** Opens a page and replaces the one that was opened before. */
  show<Inputs extends object, Result>(
    page: ModalLoader<Inputs, Result>,
    inputs: NoInfer<Inputs>,
  ): Promise<void>;
  show<Inputs extends object>(page: PageLoader<Inputs>, inputs: NoInfer<Inputs>): Promise<void>;
  show(page: () => Promise<Type<unknown>>, inputs: object): Promise<void> {
    this.isOpen.set(true);
    return this.step(async (nav) => {
      if (await nav.canGoBack()) {
        await nav.popToRoot({ animated: false });
      }
      this.top = page;
      await nav.push(await page(), inputs, { animated: false });
    });
  }

  shows(page: unknown): boolean {
    return this.top === page;
  }

  /** Returns to the first page. */
  clear(): Promise<void> {
    this.isOpen.set(false);
    return this.step(async (nav) => {
      this.top = undefined;
      if (await nav.canGoBack()) {
        await nav.popToRoot({ animated: false });
      }
    });
  }

  /** Handles the browser's back button. */
  async turnBack(): Promise<void> {
    await (this.wayOut ? this.leave() : this.clear());
  }

  /** Returns false if the page beside the table has unsaved changes and the person wants to keep editing. */
  async canLeave(): Promise<boolean> {
    await this.leave();
    return !this.wayOut;
  }

  private leave(): Promise<unknown> {
    this.leaving ??= Promise.resolve(this.wayOut?.()).finally(() => (this.leaving = undefined));
    return this.leaving;
  }

  /** Whether only the first page is open. Waits until all changes of the stack are complete. */
  async isAtRoot(): Promise<boolean> {
    await this.last;
    return !(await this.nav?.canGoBack());
  }

  private step(move: (nav: IonNav) => Promise<void>): Promise<void> {
    const next = this.last.then(() => (this.nav ? move(this.nav) : undefined));
    this.last = next.catch(() => undefined);
    return next;
  }
}
