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
import { everyWord } from '../data/texts';
import { SafePipe } from '../pipes/safe.pipe';
import { renderedSignal } from '../rendered-signal';
import { BrivelLogoComponent } from './brivel-logo.component';
import { SkipListComponent } from './skip-list.component';

/** So long a page shows its title. */
const TITLE = 1500;

/**
 * The header of the app's main pages, with the search over everything. Buttons of the page go inside.
 * What is found covers the page below, until the person goes back or opens something.
 */
@Component({
  selector: 'app-mobile-header-search',
  imports: [ionic, BrivelLogoComponent, NgComponentOutlet, SafePipe, SkipListComponent, TranslatePipe],
  templateUrl: './mobile-header-search.component.html',
  styleUrl: './mobile-header-search.component.css',
  host: { '[class.searchOpen]': 'isOpen()' },
})
export class MobileHeaderSearchComponent {
  private readonly loadPanel = inject(AREA_SLOTS).find(({ search }) => search)?.search;

  readonly heading = input('');
  /** Above the heading, where a page speaks of a club. */
  readonly clubTitle = input('');
  readonly placeHolder = input('search.placeholder');
  /** The tab that the page belongs to. */
  readonly currentTab = input('dashboard');
  /** A button in the place of the bar, which then comes when it is tapped. */
  readonly usesCondense = input(false, { transform: booleanAttribute });
  /** Only what is found: the page has a header of its own, and calls `showSearchNFocus`. */
  readonly bare = input(false, { transform: booleanAttribute });
  readonly showBack = input(false, { transform: booleanAttribute });
  /** Name of the icon of the button with the page's options; none without it. */
  readonly optionsIcon = input('');
  /** What that button does, for who can't see it. */
  readonly optionsLabel = input('');
  readonly showOptions = output<Event>();
  readonly backClicked = output<true>();

  private readonly bar = viewChild(IonSearchbar);
  private readonly language = inject(LanguageService);

  /** What the page is about stands out in the hint. */
  protected readonly placeHolderHtml = computed(() => {
    const hint = escapeMarkup(this.language.text(this.placeHolder()));
    const heading = escapeMarkup(this.language.text(this.heading()));
    const at = heading ? hint.toLowerCase().indexOf(heading.toLowerCase()) : -1;
    if (at < 0) return '';

    const [word = ''] = /^\S*/.exec(hint.slice(at + heading.length)) ?? [];
    const end = at + heading.length + word.length;
    return `${hint.slice(0, at)}<strong>${hint.slice(at, end)}</strong>${hint.slice(end)}`;
  });

  readonly canSearch = !!this.loadPanel;
  private readonly isDrawn = renderedSignal();
  /** What isn't in sight yet comes after the page. */
  protected readonly isDue = computed(() => !this.bare() || this.isDrawn());
  /** A wide window has the search in the strip above. */
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  protected readonly isOpen = signal(false);
  /** The title is there; it gives way to the search a moment after the page was entered. */
  readonly showLabel = signal(true);
  private giveWay?: ReturnType<typeof setTimeout>;
  protected readonly hasBar = computed(() => this.canSearch && (!this.usesCondense() || this.isOpen()));
  protected readonly text = signal('');
  protected readonly searched = signal('');
  protected readonly panel = signal<Type<unknown> | undefined>(undefined);
  protected readonly panelInputs = computed(() => ({
    text: this.searched(),
    currentTab: this.currentTab(),
    setTerm: (text: string) => this.type(text),
    close: () => this.hideSearch(),
  }));

  constructor() {
    const { nativeElement: host } = inject<ElementRef<HTMLElement>>(ElementRef);
    closeOnBack(this.isOpen, () => this.turnBack(host));
    // The keyboard and screen readers don't reach what is covered.
    effect(() => {
      for (const covered of host.parentElement?.children ?? []) {
        if (covered !== host) {
          covered.toggleAttribute('inert', this.isOpen());
        }
      }
      document.body.classList.toggle('searchOpen', this.isOpen());
    });
    afterNextRender(() => {
      const page = host.closest('ion-router-outlet > *');
      page?.addEventListener('ionViewDidEnter', () => this.didEnter());
      page?.addEventListener('ionViewDidLeave', () => this.didLeave());
      this.didEnter();
    });
    inject(DestroyRef).onDestroy(() => {
      clearTimeout(this.giveWay);
      document.body.classList.remove('searchOpen');
    });
  }

  /** When the page is shown again, it begins with its title and without a search. */
  didEnter(): void {
    this.didLeave();
    this.giveWay = setTimeout(() => {
      if (!this.usesCondense()) {
        this.showLabel.set(false);
      }
      if (this.heading() !== 'Home') return;
      this.giveWay = setTimeout(() => document.body.classList.add('seenHomeSearch'), TITLE);
    }, TITLE);
  }

  didLeave(): void {
    clearTimeout(this.giveWay);
    this.showLabel.set(true);
    this.hideSearch();
  }

  async showSearch(): Promise<void> {
    if (!this.loadPanel || this.isOpen()) return;
    this.isOpen.set(true);
    this.panel.set(await this.loadPanel());
  }

  async showSearchNFocus(): Promise<void> {
    const loaded = this.showSearch();
    // The bar was hidden until now, and only what is shown takes the focus.
    await new Promise((drawn) => requestAnimationFrame(drawn));
    await this.bar()?.setFocus();
    await loaded;
  }

  hideSearch(): void {
    this.isOpen.set(false);
    this.type('');
  }

  private turnBack(host: HTMLElement): void {
    const { activeElement } = document;
    // The bar opens the search when it gets the focus, so it can't keep it.
    if (activeElement instanceof HTMLElement && host.contains(activeElement)) {
      activeElement.blur();
    }
    this.hideSearch();
  }

  protected type(text: string): void {
    this.text.set(text);
    this.searched.set(text);
  }

  protected enter(): void {
    this.searched.set(everyWord(this.text()));
  }
}
