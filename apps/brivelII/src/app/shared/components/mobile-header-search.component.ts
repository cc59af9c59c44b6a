import { NgComponentOutlet } from '@angular/common';
import {
  afterNextRender,
  booleanAttribute,
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  input,
  output,
  signal,
  type Type,
  viewChild,
} from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonSearchbar } from '@ionic/angular/ion-searchbar';
import { TranslatePipe } from '@ngx-translate/core';
import { closeOnBack } from '../data/close-on-back';
import { requireEveryWord } from '../data/texts';
import { SafePipe } from '../pipes/safe.pipe';
import { BrivelLogoComponent } from './brivel-logo.component';
import { SkipListComponent } from './skip-list.component';

/** A page shows its title for this time. Then the search bar replaces the title. */
const TITLE_DURATION_MS = 1500;

/**
 * The header of the app's main pages, with a search for everything in the club. The results cover the page until the
 * person goes back or opens a result. Child elements appear as buttons at the right.
 */
@Component({
  selector: 'app-mobile-header-search',
  imports: [ionic, BrivelLogoComponent, NgComponentOutlet, SafePipe, SkipListComponent, TranslatePipe],
  templateUrl: './mobile-header-search.component.html',
  styleUrl: './mobile-header-search.component.css',
  host: { '[class.searchOpen]': 'isSearchOpen()' },
})
export class MobileHeaderSearchComponent {
  private readonly loadResultsPanel = inject(AREA_SLOTS).find(({ search }) => search)?.search;

  readonly heading = input('');
  /** The club's name, shown above the heading. */
  readonly clubTitle = input('');
  readonly placeHolder = input('search.placeholder');
  /** The tab of the main navigation to which the page belongs. */
  readonly currentTab = input('dashboard');
  /** Shows only a search button at first. A tap on it opens the search bar. */
  readonly usesCondense = input(false, { transform: booleanAttribute });
  /**
   * Shows only the search bar and its results, for pages that already have another header. Such a page opens the search
   * with `showSearchNFocus`.
   */
  readonly showsOnlyResults = input(false, { transform: booleanAttribute });
  readonly showBack = input(false, { transform: booleanAttribute });
  /** The icon of the button for the page's options. Without an icon, there is no button. */
  readonly optionsIcon = input('');
  /** The translation key of the options button's label, for screen readers. */
  readonly optionsLabel = input('');
  readonly showOptions = output<Event>();
  readonly backClicked = output<true>();

  private readonly searchBar = viewChild(IonSearchbar);
  protected readonly language = inject(LanguageService);

  /** The hint in the search bar, with the page's heading in bold. */
  protected readonly placeHolderHtml = computed(() => {
    const hint = escapeMarkup(this.language.text(this.placeHolder()));
    const heading = escapeMarkup(this.language.text(this.heading()));
    const headingStart = heading ? hint.toLowerCase().indexOf(heading.toLowerCase()) : -1;
    if (headingStart === -1) return '';

    // The heading may only be the beginning of a word in the hint. Then the whole word is bold.
    const headingEnd = headingStart + heading.length;
    const [restOfWord = ''] = /^\S*/.exec(hint.slice(headingEnd)) ?? [];
    const boldEnd = headingEnd + restOfWord.length;
    const boldText = hint.slice(headingStart, boldEnd);
    return `${hint.slice(0, headingStart)}<strong>${boldText}</strong>${hint.slice(boldEnd)}`;
  });

  readonly canSearch = !!this.loadResultsPanel;
  /** On wide screens, the search is in the bar at the top of the window. */
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly isSearchOpen = signal(false);
  /** Whether the page's title is shown in place of the search bar. */
  readonly showLabel = signal(true);
  private titleTimer?: ReturnType<typeof setTimeout>;
  protected readonly hasSearchBar = computed(
    () => this.canSearch && (!this.usesCondense() || this.isSearchOpen()),
  );
  protected readonly typedText = signal('');
  protected readonly searchedText = signal('');
  protected readonly resultsPanel = signal<Type<unknown> | undefined>(undefined);
  protected readonly resultsPanelInputs = computed(() => ({
    text: this.searchedText(),
    currentTab: this.currentTab(),
    setTerm: (text: string) => this.setSearchText(text),
    close: () => this.hideSearch(),
  }));

  constructor() {
    const { nativeElement: host } = inject<ElementRef<HTMLElement>>(ElementRef);
    closeOnBack(this.isSearchOpen, () => this.closeSearchOnBack(host));
    // Keep the keyboard and screen readers away from the page while the results cover it.
    effect(() => {
      for (const covered of host.parentElement?.children ?? []) {
        if (covered !== host) {
          covered.toggleAttribute('inert', this.isSearchOpen());
        }
      }
      document.body.classList.toggle('searchOpen', this.isSearchOpen());
    });
    afterNextRender(() => {
      const page = host.closest('ion-router-outlet > *');
      page?.addEventListener('ionViewDidEnter', () => this.didEnter());
      page?.addEventListener('ionViewDidLeave', () => this.didLeave());
      this.replaceTitleSoon();
    });
    inject(DestroyRef).onDestroy(() => {
      clearTimeout(this.titleTimer);
      document.body.classList.remove('searchOpen');
    });
  }

  /** Resets the header when the page is shown again: it closes the search and shows the title first. */
  didEnter(): void {
    this.didLeave();
    this.replaceTitleSoon();
  }

  private replaceTitleSoon(): void {
    this.titleTimer = setTimeout(() => this.replaceTitleWithSearchBar(), TITLE_DURATION_MS);
  }

  private replaceTitleWithSearchBar(): void {
    if (!this.usesCondense()) {
      this.showLabel.set(false);
    }
    if (this.heading() === 'Home') {
      const markHomeSearchAsSeen = () => document.body.classList.add('seenHomeSearch');
      this.titleTimer = setTimeout(markHomeSearchAsSeen, TITLE_DURATION_MS);
    }
  }

  didLeave(): void {
    clearTimeout(this.titleTimer);
    this.showLabel.set(true);
    this.hideSearch();
  }

  async showSearch(): Promise<void> {
    if (!this.loadResultsPanel || this.isSearchOpen()) return;

    this.isSearchOpen.set(true);
    const resultsPanel = await this.loadResultsPanel();
    this.resultsPanel.set(resultsPanel);
  }

  async showSearchNFocus(): Promise<void> {
    const searchOpened = this.showSearch();
    // Wait until the search bar is visible, because hidden elements can't get the focus.
    await new Promise((resolve) => requestAnimationFrame(resolve));
    await this.searchBar()?.setFocus();
    await searchOpened;
  }

  hideSearch(): void {
    this.isSearchOpen.set(false);
    this.setSearchText('');
  }

  private closeSearchOnBack(header: HTMLElement): void {
    const { activeElement } = document;
    const isFocusInHeader = header.contains(activeElement);
    // Remove the focus, because the search bar opens the search again when it gets the focus.
    if (activeElement instanceof HTMLElement && isFocusInHeader) {
      activeElement.blur();
    }
    this.hideSearch();
  }

  protected setSearchText(text: string): void {
    this.typedText.set(text);
    this.searchedText.set(text);
  }

  protected searchForWholeWords(): void {
    this.searchedText.set(requireEveryWord(this.typedText()));
  }
}
