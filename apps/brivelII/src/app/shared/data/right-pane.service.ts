import { DestroyRef, inject, Injectable, signal, type Type } from '@angular/core';
import type { ModalLoader, PageLoader } from '@app/shared/modal.service';
import type { IonNav } from '@ionic/angular/ion-nav';

/** The pages beside a table, one on the other: what can be done with the table, and on it who was chosen there. */
@Injectable({ providedIn: 'root' })
export class RightPaneService {
  /** Without room for two it covers the table. */
  readonly isOpen = signal(false);
  /** Of the page on top, when it asks before it is left, or somebody waits for its end. */
  wayOut?: () => Promise<unknown>;
  /** Who presses twice quickly is asked once. */
  private leaving?: Promise<unknown>;
  private nav?: IonNav;
  private top?: unknown;
  /** One step after the other: a stack that still moves takes no other page. */
  private last: Promise<unknown> = Promise.resolve();

  /** For a page while it is made: its way out is asked for by whoever wants to put another one in its place. */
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

  /** The page on which the others stand. */
  setRootPage<Inputs extends object>(page: PageLoader<Inputs>, inputs: NoInfer<Inputs>): Promise<void> {
    return this.step(async (nav) => {
      this.top = undefined;
      await nav.setRoot(await page(), inputs, { animated: false });
    });
  }

  /** Takes the place of what was opened before. */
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

  /** Back to the first page. */
  clear(): Promise<void> {
    this.isOpen.set(false);
    return this.step(async (nav) => {
      this.top = undefined;
      if (await nav.canGoBack()) {
        await nav.popToRoot({ animated: false });
      }
    });
  }

  /** For the browser's way back. */
  async turnBack(): Promise<void> {
    await (this.wayOut ? this.leave() : this.clear());
  }

  /** For who leaves the table: false when the page beside it has asked, and the person wants to stay. */
  async canLeave(): Promise<boolean> {
    await this.leave();
    return !this.wayOut;
  }

  private leave(): Promise<unknown> {
    this.leaving ??= Promise.resolve(this.wayOut?.()).finally(() => (this.leaving = undefined));
    return this.leaving;
  }

  /** Whether only the first page is there, once nothing moves any more. */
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
