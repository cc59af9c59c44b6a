/*
 * Shows a search button that opens a popover with a search bar and, below it, a results component
 * that is loaded on demand. Typing goes through searchFor(), which changes the text in the bar and
 * the text to search together; the Enter key changes only the latter. The results component
 * receives its values and two callbacks through one inputs object, so it can change the text or
 * close the popover without knowing this class.
 */
import { NgComponentOutlet } from '@angular/common';
import { Component, computed, inject, signal, type Type, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { tabOf } from '@app/home/data/tabs';
import { requireEveryWord } from '@app/shared/data/texts';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonSearchbar } from '@ionic/angular/ion-searchbar';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map } from 'rxjs';

/** The search in the bar at the top of a wide screen. */
@Component({
  selector: 'app-search-tool',
  imports: [ionic, NgComponentOutlet, TranslatePipe],
  template: `
    <ion-button fill="clear" [attr.aria-label]="'search.label' | translate" (click)="openSearch($event)">
      <ion-icon slot="icon-only" name="search-outline" />
    </ion-button>
    <ion-popover
      class="searchPopover"
      [isOpen]="isOpen()"
      [event]="anchor()"
      [showBackdrop]="false"
      (didPresent)="searchBar()?.setFocus()"
      (didDismiss)="isOpen.set(false)"
    >
      <ng-template>
        <div class="panel">
          <ion-searchbar
            [placeholder]="'search.placeholder' | translate"
            [value]="text()"
            (ionInput)="searchFor($event.detail.value ?? '')"
            (keydown.enter)="searchedText.set(requireEveryWord(text()))"
          />
          <ng-container *ngComponentOutlet="resultsComponent(); inputs: resultsInputs()" />
        </div>
      </ng-template>
    </ion-popover>
  `,
  styles: `
    ion-popover {
      --width: min(480px, 96vw);
      --max-height: 80vh;
      --background: var(--page);
    }
    .panel {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-4);
      padding: var(--space-4);
    }
    ion-searchbar {
      position: sticky;
      inset-block-start: 0;
      z-index: 1;
    }
  `,
})
export class SearchToolComponent {
  protected readonly searchBar = viewChild(IonSearchbar);
  /**
   * The popover can also close by itself, for example after a tap outside. The template then
   * resets this to false; otherwise the next set(true) would change nothing and the popover would
   * stay closed.
   */
  protected readonly isOpen = signal(false);
  protected readonly anchor = signal<Event | undefined>(undefined);
  protected readonly text = signal('');
  protected readonly searchedText = signal('');
  protected readonly requireEveryWord = requireEveryWord;
  /**
   * The router may have finished its navigation before this component exists, so the initial value
   * is read from the current URL. A URL without a tab counts as the dashboard.
   */
  protected readonly tab = toSignal(
    inject(Router).events.pipe(
      filter((event) => event instanceof NavigationEnd),
      map(({ urlAfterRedirects }) => tabOf(urlAfterRedirects, false) ?? 'dashboard'),
    ),
    { initialValue: tabOf(inject(Router).url, false) ?? 'dashboard' },
  );

  /**
   * The component with the results. It is loaded when the person searches for the first time, because its code is
   * large.
   */
  protected readonly resultsComponent = signal<Type<unknown> | null>(null);
  /**
   * NgComponentOutlet assigns these by name, so the keys must match the inputs of the results
   * component.
   */
  protected readonly resultsInputs = computed(() => ({
    text: this.searchedText(),
    currentTab: this.tab(),
    setTerm: (text: string) => this.searchFor(text),
    close: () => this.isOpen.set(false),
  }));

  protected async openSearch(event: Event): Promise<void> {
    this.searchFor('');
    this.anchor.set(event);
    this.isOpen.set(true);
    // The popover is already open while this loads, and the outlet stays empty as long as the
    // component is null.
    const { SearchResultsComponent } = await import('./search-results.component');
    this.resultsComponent.set(SearchResultsComponent);
  }

  protected searchFor(text: string): void {
    this.text.set(text);
    this.searchedText.set(text);
  }
}
