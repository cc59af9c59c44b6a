/*
 * Shows a short guide in the pane and gives access to the filter for the teams on the board. The
 * teams arrive as matchesLoaded messages, and the filter button exists only while there are some.
 * The person's choice goes back as an applyFilter message, so this component never changes the
 * board itself. The first time that there is more than one team to choose from, a timer clicks the
 * filter button by itself.
 */
import { Component, DestroyRef, ElementRef, inject, signal, viewChild } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { isElementVisible } from '@app/platform/data/is-element-visible';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import type { MatchFilterEntry } from '@app/shared/data/selection-changes';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { MatchFilterService } from '../data/match-filter.service';

/** Leaves time to see the page before the filter covers it. */
const FILTER_DELAY_MS = 500;

/** The pane while nobody is marked, with a short guide and the filter. */
@Component({
  selector: 'app-selection-manager-right',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-header>
      <ion-toolbar>
        <ion-title>
          <h1>{{ 'selectionManager.guide.title' | translate }}</h1>
        </ion-title>
        <ion-buttons slot="end">
          <ion-button
            fill="clear"
            [attr.aria-label]="'selectionManager.guide.tutorial' | translate"
            (click)="openTutorial()"
          >
            <ion-icon slot="icon-only" name="play-circle-outline" />
          </ion-button>
          @if (matches().length) {
            <ion-button
              #filter
              fill="clear"
              [attr.aria-label]="'selectionManager.filter.open' | translate"
              (click)="checkFilter($event)"
            >
              <ion-icon slot="icon-only" name="filter-outline" />
            </ion-button>
          }
        </ion-buttons>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <p>{{ 'selectionManager.guide.what' | translate }}</p>
      <ol>
        @for (step of steps; track step[0]) {
          <li class="card">
            <ion-icon [name]="step[1]" aria-hidden="true" />
            <div>
              <h2>{{ 'selectionManager.guide.' + step[0] | translate }}</h2>
              <p class="soft">{{ 'selectionManager.guide.' + step[0] + 'Text' | translate }}</p>
            </div>
          </li>
        }
      </ol>
    </ion-content>
  `,
  styles: `
    ol {
      display: grid;
      gap: var(--space-3);
    }
    li {
      display: flex;
      gap: var(--space-4);
    }
    li > ion-icon {
      flex: none;
      padding: 10px;
      border-radius: 50%;
      background: var(--first-tint);
      color: var(--first-text);
      font-size: 24px;
    }
    h2 {
      font: var(--text-name);
    }
  `,
})
export class SelectionManagerRightComponent {
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly filters = inject(MatchFilterService);
  private readonly router = inject(Router);
  private readonly tutorials = inject(TutorialOpenerService);

  /**
   * Each pair holds a part of the text keys and an icon. For example, 'mark' leads to the keys
   * selectionManager.guide.mark and selectionManager.guide.markText.
   */
  protected readonly steps = [
    ['mark', 'hand-left-outline'],
    ['move', 'swap-horizontal-outline'],
    ['confirm', 'save-outline'],
  ] as const;
  protected readonly matches = signal<MatchFilterEntry[]>([]);
  /**
   * Reads the host element, because the bare reference would give the button's component. The
   * result is undefined while there are no matches, since the template leaves the button out.
   */
  private readonly filterButton = viewChild('filter', { read: ElementRef<HTMLElement> });
  private openOnce = false;
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    // takeUntilDestroyed() without an argument needs an injection context, so the subscription has
    // to be made in the constructor.
    this.paneMessages.selectionManagerMsg.pipe(takeUntilDestroyed()).subscribe((message) => {
      // The same stream carries other messages for the pages in the pane, such as selectionEnd,
      // and their content isn't a list of matches.
      if (message.action !== 'matchesLoaded') return;
      this.matches.set(message.data);
      this.openFilterOnce();
    });
    // Stops a waiting click if the pane's page is destroyed within the delay.
    inject(DestroyRef).onDestroy(() => clearTimeout(this.timer));
  }

  /** Opens the filter once, because a phone shows no teams until some are chosen. */
  private openFilterOnce(): void {
    // One match leaves nothing to choose. In that case openOnce stays false, so a later, longer
    // list can still open the filter.
    const hasChoice = this.matches().length > 1;
    if (this.openOnce || !hasChoice) return;

    // Set before the timer starts, so that a second message during the delay doesn't plan a second
    // click.
    this.openOnce = true;
    this.timer = setTimeout(() => this.clickFilterButton(), FILTER_DELAY_MS);
  }

  private clickFilterButton(): void {
    // The button is looked up when the delay is over, because the matches may have changed and
    // removed it since.
    const button = this.filterButton()?.nativeElement;
    // Don't open the filter if the person has already gone to another page.
    const isPageVisible = button && isElementVisible(button) && !this.router.currentNavigation();
    if (isPageVisible) {
      // A click on the real button runs checkFilter with a genuine event, so the automatic opening
      // and a tap take the same path.
      button.click();
    }
  }

  protected async checkFilter(tap: Event): Promise<void> {
    const chosenEntries = await this.filters.chooseVisibleMatches(this.matches(), tap);
    // Without a result nothing is sent, and the filter stays as it was.
    if (chosenEntries) {
      this.paneMessages.rightBarMessages.next({ action: 'applyFilter', data: chosenEntries });
    }
  }

  protected openTutorial(): void {
    void this.tutorials.openTutorial('selectionManager', '');
  }
}
