/*
 * Shows payment tables as tabs with a details pane beside them, or a short list of alternatives on
 * a mobile layout. The URL decides which tab is selected: choosing a segment starts a navigation,
 * and the selected tab is then worked out again from the address. The pane is shared through
 * RightPaneService, which gets this page's ion-nav while it exists and holds whether the pane is
 * open. The template and closePaneAtRoot() both change that open state.
 */
import { Component, computed, DestroyRef, effect, type ElementRef, inject, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { CoversPageDirective } from '@app/shared/directives/covers-page.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { SegmentCustomEvent } from '@ionic/angular';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, startWith } from 'rxjs';
import { paymentCentreTabs } from '../data/centre-pages';

/**
 * The payment centre for treasurers. It has tabs with a table each, and a pane for details beside them. It needs a wide
 * screen.
 */
@Component({
  selector: 'app-payment-centre',
  imports: [ionic, CoversPageDirective, StandardHeaderComponent, TranslatePipe],
  template: `
    @if (isMobile()) {
      <ion-header>
        <app-standard-header
          [backButton]="true"
          defaultHref="/app/dashboard"
          [title]="'paymentCentre.title' | translate"
        />
      </ion-header>
      <ion-content>
        <div class="empty">
          <ion-icon name="desktop-outline" />
          <h2>{{ 'paymentCentre.onDesktop' | translate }}</h2>
          <p>{{ 'paymentCentre.explain' | translate }}</p>
        </div>
        <ion-list>
          <ion-item button (click)="openTeamPayments()">
            <ion-icon slot="start" name="card-outline" aria-hidden="true" />
            <ion-label>{{ 'paymentCentre.onPhone' | translate }}</ion-label>
          </ion-item>
          <ion-item button (click)="openDesktopLogin()">
            <ion-icon slot="start" name="desktop-outline" aria-hidden="true" />
            <ion-label>{{ 'sideMenu.desktopLogin' | translate }}</ion-label>
          </ion-item>
          <ion-item button (click)="openTutorial()">
            <ion-icon slot="start" name="play-circle-outline" aria-hidden="true" />
            <ion-label>{{ 'paymentCentre.learnMore' | translate }}</ion-label>
          </ion-item>
        </ion-list>
      </ion-content>
    } @else {
      <div class="panes desk tools" [class.open]="pane.isOpen()">
        <div class="main">
          <button type="button" class="skip" (click)="focusPane()">
            {{ 'paymentCentre.toTools' | translate }}
          </button>
          <div class="tabs">
            <ion-segment
              scrollable
              [value]="currentTab()"
              [attr.aria-label]="'paymentCentre.title' | translate"
              (ionChange)="openTab($event)"
            >
              @for (one of shownTabs(); track one.path) {
                <ion-segment-button layout="icon-start" [value]="one.path">
                  {{ one.labelKey() | translate }}
                  @if (one.badgeCount?.(); as count) {
                    <ion-badge>{{ count }}</ion-badge>
                  }
                </ion-segment-button>
              }
            </ion-segment>
            <ion-button
              class="narrow"
              fill="outline"
              size="small"
              [attr.aria-label]="'paymentCentre.tools.title' | translate"
              (click)="pane.isOpen.set(true)"
            >
              <ion-icon slot="icon-only" name="construct-outline" />
            </ion-button>
          </div>
          <div class="outlet"><ion-router-outlet /></div>
        </div>
        <div
          #side
          class="side"
          tabindex="-1"
          besideTable
          [appCoversPage]="pane.isOpen()"
          (backPressed)="pane.handleBackButton()"
        >
          <ion-nav class="paymentCenterRight" (ionNavDidChange)="closePaneAtRoot()" />
        </div>
      </div>
    }
  `,
  styles: `
    .main {
      display: flex;
      flex-direction: column;
    }
    .tabs {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      padding: var(--space-3) var(--space-4) 0;
    }
    ion-segment {
      inline-size: fit-content;
      min-inline-size: 0;
    }
    .narrow {
      flex: none;
      margin-inline-start: auto;
    }
    /* On wider screens, the tools are beside the table. */
    @media (width >= 1000px) {
      .narrow {
        display: none;
      }
    }
    ion-segment-button {
      --padding-start: var(--space-3);
      --padding-end: var(--space-3);
    }
    ion-badge {
      margin-inline-start: var(--space-1);
    }
    /* Lets keyboard users skip the long table. */
    .skip {
      position: absolute;
      z-index: 5;
      inset: var(--space-3) auto auto var(--space-4);
      min-block-size: var(--touch);
      padding-inline: var(--space-4);
      border-radius: var(--radius-control);
      background: var(--ink);
      color: white;
    }
    .skip:not(:focus-visible) {
      clip-path: inset(50%);
      pointer-events: none;
    }
    .side:focus {
      outline: none;
    }
    .outlet {
      position: relative;
      flex: 1;
      min-block-size: 0;
    }
    h2 {
      text-wrap: balance;
    }
    .empty ion-icon {
      font-size: 64px;
    }
  `,
  host: { class: 'ion-page' },
})
export class PaymentCentrePage {
  /**
   * The open state lives in the service, not in this page. The template reads it for the layout
   * and for the back button handling, and the tools button on narrow screens sets it to true.
   */
  protected readonly pane = inject(RightPaneService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly tutorials = inject(TutorialOpenerService);

  /**
   * requireSync means that the observable must emit as soon as it is subscribed to; otherwise
   * toSignal throws an error while the page is being created. In return, the signal has a real
   * value from the first rendering.
   */
  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  /**
   * Both view queries give undefined in the mobile layout, because the nav and the side element
   * exist only in the other branch of the template.
   */
  private readonly paneStack = viewChild(IonNav);
  private readonly paneElement = viewChild<ElementRef<HTMLElement>>('side');
  private readonly allTabs = paymentCentreTabs();
  /**
   * A tab without an isShown function is shown. Because isShown is called inside computed, a tab
   * appears or disappears when a signal that it reads changes.
   */
  protected readonly shownTabs = computed(() => this.allTabs.filter(({ isShown }) => isShown?.() ?? true));
  /**
   * This initialiser uses the router at once, so the router field has to stay above it. The
   * address is read from the router after each completed navigation, and startWith supplies the
   * present one, which requireSync needs because router events do not replay.
   */
  private readonly currentUrl = toSignal(
    this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      map(() => this.router.url),
      startWith(this.router.url),
    ),
    { requireSync: true },
  );
  /**
   * Takes the word after "paymentCenter/" from the address: "/x/paymentCenter/orders?y=1" gives
   * "orders", as \w+ stops at the question mark. It would also stop at a hyphen, so a tab path has
   * to consist of word characters to be recognised. An address without a tab gives "memberships".
   */
  protected readonly currentTab = computed(() => {
    const [, tabPath] = /paymentCenter\/(\w+)/.exec(this.currentUrl()) ?? [];
    return tabPath ?? 'memberships';
  });

  constructor() {
    // An effect is needed because the nav does not exist yet in the constructor, and because it
    // comes and goes when the layout switches between mobile and desktop. The service is given
    // undefined while there is no nav.
    effect(() => this.pane.setPageStack(this.paneStack()));
    // Clears the reference when the page is destroyed, so that the service does not keep pointing
    // to a nav that is gone.
    inject(DestroyRef).onDestroy(() => this.pane.setPageStack(undefined));
  }

  /** Closes the pane if only its first page is left. On a small screen, the table is visible again then. */
  protected async closePaneAtRoot(): Promise<void> {
    // Runs after every page change in the nav, including when a page is opened. Going one page
    // deeper therefore has to leave the pane open, and only a return to the first page closes it.
    if (await this.pane.isFirstPageOnly()) {
      this.pane.isOpen.set(false);
    }
  }

  /**
   * Target of the skip button. The side element can take focus from code because its tabindex is
   * -1, which also keeps it out of the normal tab order. Nothing happens if the element is not
   * rendered.
   */
  protected focusPane(): void {
    this.paneElement()?.nativeElement.focus();
  }

  protected async openTeamPayments(): Promise<void> {
    await this.navigation.navigateForward('/app/teamPayments');
  }

  protected async openDesktopLogin(): Promise<void> {
    await this.navigation.navigateForward('/app/desktopLogin');
  }

  protected openTutorial(): void {
    void this.tutorials.openTutorial('paymentsCenter', '');
  }

  protected async openTab({ detail, target: segment }: SegmentCustomEvent): Promise<void> {
    // Stops a change to the tab that is already open from starting another navigation.
    if (detail.value === this.currentTab()) return;

    // Keeps whatever comes before the payment centre in the address: "/x/paymentCenter/orders"
    // gives "/x", and choosing "fees" then leads to "/x/paymentCenter/fees".
    const urlBeforeTab = this.router.url.split('/paymentCenter')[0] ?? '';
    const tabUrl = `${urlBeforeTab}/paymentCenter/${String(detail.value)}`;
    // Has to be awaited, because currentTab() reflects the outcome only once the navigation has
    // finished. Tabs are opened as root pages, so switching between them does not build up a back
    // history.
    await this.navigation.navigateRoot(tabUrl, { animated: false });
    // Select the tab of the current page again if the user has stayed there because of unsaved changes.
    segment.value = this.currentTab();
  }
}
