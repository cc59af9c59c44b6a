import { NgComponentOutlet } from '@angular/common';
import {
  booleanAttribute,
  Component,
  computed,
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
import { IonButton } from '@ionic/angular/ion-button';
import { IonButtons } from '@ionic/angular/ion-buttons';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonSearchbar } from '@ionic/angular/ion-searchbar';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { chevronBack, ellipsisHorizontal, searchOutline } from 'ionicons/icons';
import { everyWord } from '../data/texts';

/**
 * The header of the app's main pages, with the search over everything. Buttons of the page go inside.
 * What is found covers the page below, until the person goes back or opens something.
 */
@Component({
  selector: 'app-mobile-header-search',
  imports: [
    IonButton,
    IonButtons,
    IonHeader,
    IonIcon,
    IonSearchbar,
    IonTitle,
    IonToolbar,
    NgComponentOutlet,
    TranslatePipe,
  ],
  templateUrl: './mobile-header-search.component.html',
  styleUrl: './mobile-header-search.component.css',
  host: { '[class.searchOpen]': 'isOpen()' },
})
export class MobileHeaderSearchComponent {
  private readonly loadPanel = inject(AREA_SLOTS).find(({ search }) => search)?.search;

  readonly heading = input('');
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

  readonly canSearch = !!this.loadPanel;
  protected readonly isOpen = signal(false);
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
    addIcons({ chevronBack, ellipsisHorizontal, searchOutline });
    const { nativeElement: host } = inject<ElementRef<HTMLElement>>(ElementRef);
    // The keyboard and screen readers don't reach what is covered.
    effect(() => {
      for (const covered of host.parentElement?.children ?? []) {
        if (covered !== host) covered.toggleAttribute('inert', this.isOpen());
      }
    });
  }

  /** When the page is shown again, it begins without a search. */
  didEnter(): void {
    this.hideSearch();
  }

  didLeave(): void {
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

  protected type(text: string): void {
    this.text.set(text);
    this.searched.set(text);
  }

  protected enter(): void {
    this.searched.set(everyWord(this.text()));
  }
}
