import {
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  linkedSignal,
  type OnDestroy,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { ActivatedRoute } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toExternalUrl, toSafeImageUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { ColorPickerComponent } from '@app/shared/components/color-picker.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { appPalette } from '@app/sign-up/data/new-club';
import { Environment } from '@common/environment';
import type { ClubSitesData } from '@common/wire/session';
import type { ReelLayout, SiteSettings } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { ReelLayoutsComponent } from '../components/reel-layouts.component';
import { SiteHeadComponent } from '../components/site-head.component';
import { SitePreviewComponent } from '../components/site-preview.component';
import { SiteSwitchComponent } from '../components/site-switch.component';
import { DelayedSave } from '../data/delayed-save';
import { checkRows, type EmailListRow, rowsOf } from '../data/email-lists';
import { SiteDraftService } from '../data/site-draft.service';
import { SiteFilesService } from '../data/site-files.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { WebImagesService } from '../data/web-images.service';
import { WebPagesService } from '../data/web-pages.service';
import { launchSteps, redirectMap, seoReview, siteImageLibrary } from '../website.screens';

type Colours = NonNullable<ClubSitesData['siteColours']>;
type Content = NonNullable<ClubSitesData['sitesContent']>;
type EmailLists = NonNullable<ClubSitesData['clubEmail']>;

/** The delay before a failed save is repeated, in milliseconds. */
const RETRIES = 10_000;

/** The settings of the whole website. They are saved automatically. */
@Component({
  selector: 'app-site-settings',
  imports: [
    ionic,
    LoadingStateComponent,
    ColorPickerComponent,
    FormsModule,
    SitePreviewComponent,
    SiteSwitchComponent,
    ReelLayoutsComponent,
    SiteHeadComponent,
    TranslatePipe,
  ],
  host: { '(document:pointerdown)': 'turnAway($event)' },
  templateUrl: './site-settings.page.html',
  styleUrls: ['./beside-site.css', './site-settings.page.css'],
})
export class SiteSettingsPage implements OnDestroy {
  private readonly alerts = inject(AlertsService);
  private readonly clipboard = inject(ClipboardService);
  protected readonly draft = inject(SiteDraftService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  protected readonly settings = inject(SiteSettingsService);
  private readonly images = inject(WebImagesService);
  private readonly sites = inject(SiteFilesService);
  private readonly toasts = inject(ToastService);

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  private readonly iconField = viewChild<ElementRef<HTMLInputElement>>('icon');
  protected readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly pages = toSignal(inject(WebPagesService).getViewAllPages());
  private readonly stored = toSignal(this.settings.getViewSiteSettings());

  protected readonly file: DelayedSave = this.saver(() => this.saveFile());
  protected readonly content: DelayedSave = this.saver(() => this.saveContent());
  protected readonly colouring: DelayedSave = this.saver(() =>
    this.settings.saveSiteColours(this.colours(), this.coloursBefore()),
  );
  protected readonly emails: DelayedSave = this.saver(() => this.saveEmails());
  protected readonly saved = signal(false);
  private readonly savers = [this.file, this.emails, this.content, this.colouring];
  protected readonly hasPending = computed(() => this.savers.some(({ pending }) => pending()));

  private readonly contacts = viewChild<ElementRef<HTMLElement>>('contacts');
  private readonly isEntered = signal(false);

  /** The version that the person started from. It stays the same while there are unsaved changes. */
  private readonly before = linkedSignal<SiteSettings | undefined, SiteSettings | undefined>({
    source: () => this.stored(),
    computation: (stored, last) => (this.file.pending() ? last?.value : stored),
  });
  protected readonly siteSetting = linkedSignal(() => this.before());
  protected readonly sitesData = computed(() => this.club().sitesData);
  private readonly coloursBefore = linkedSignal<Colours, Colours>({
    source: () => {
      // The default colours, because changing one colour saves all of them.
      const { bgColor, textColor, highlight } = this.club().branding;
      const own = {
        primary: bgColor || appPalette.primary,
        primaryContrast: textColor || appPalette.primaryContrast,
        secondary: highlight || appPalette.secondary,
      };
      return this.sitesData()?.siteColours ?? own;
    },
    computation: (stored, last) => (this.colouring.pending() && last ? last.value : stored),
  });
  protected readonly colours = linkedSignal(() => this.coloursBefore());
  protected readonly sitesContent = linkedSignal<Content, Content>({
    source: () => ({
      publishedEvents: false,
      teamNews: false,
      promotedContent: false,
      ...this.sitesData()?.sitesContent,
    }),
    computation: (stored, last) => (this.content.pending() && last ? last.value : stored),
  });
  /** The switches that were changed since the last save. */
  private changedContent: Content = {};
  private readonly listsBefore = linkedSignal<EmailLists, EmailLists>({
    source: () => this.sitesData()?.clubEmail ?? { general: [''] },
    computation: (stored, last) => (this.emails.pending() && last ? last.value : stored),
  });
  protected readonly siteContacts = linkedSignal(() => rowsOf(this.listsBefore()));

  /** The website's own address from the settings, or else the club's domain if it is live. */
  private readonly ownAddress = computed(() => {
    const { setup, status } = this.sitesData() ?? {};
    const live = status === 'AWSREADY' && setup?.domain ? `https://www.${setup.domain}` : '';
    return this.siteSetting()?.siteURL?.trim() || live;
  });
  protected readonly siteURL = computed(
    () => this.ownAddress() || `${Environment.clubSitesHost}/${this.club().club}/`,
  );
  protected readonly isLaunching = computed(() => {
    const { setup, status } = this.sitesData() ?? {};
    return !!setup && status !== 'AWSREADY';
  });
  protected readonly newsIndexPages = computed(
    () => this.pages()?.filter(({ template }) => template === 'News index') ?? [],
  );
  /** The icon's address never changes, so this number makes the browser load a new one. */
  protected readonly iconVersion = signal(0);
  protected readonly headerImage = computed(() => {
    const source = this.siteSetting()?.defaultHeaderImage;
    return source && toSafeImageUrl(source);
  });
  protected readonly reelSection = signal<'desktop' | 'mobile'>('desktop');
  protected readonly reelLayout = computed(() => {
    const { desktopFeaturedReel, mobileFeaturedReel } = this.siteSetting() ?? {};
    return this.reelSection() === 'desktop' ? desktopFeaturedReel : mobileFeaturedReel;
  });

  /** The part of the page that is highlighted in the preview. */
  protected readonly lit = signal('');

  protected readonly accounts = ['facebook', 'twitter', 'Instagram'] as const;
  protected readonly switches = ['notThumbSlider', 'newsCardsLongHeadings', 'makeAccessible'] as const;
  protected readonly contents = ['publishedEvents', 'teamNews', 'promotedContent'] as const;
  protected readonly tones = ['primary', 'primaryContrast', 'secondary'] as const;

  constructor() {
    // Show unsaved changes in the preview. After the first change, this also includes other people's changes.
    let isShown = false;
    effect(() => {
      const settings = this.siteSetting();
      const sitesData = { siteColours: this.colours(), sitesContent: this.sitesContent() };
      isShown ||= this.hasPending();
      if (settings && isShown) {
        this.draft.show({ settings, sitesData });
      }
    });
    // If the person comes from the warning about missing contacts, move the cursor to the email addresses.
    const { fragment } = inject(ActivatedRoute).snapshot;
    const leading = effect(() => {
      const section = this.contacts()?.nativeElement;
      if (fragment !== 'contacts' || !this.isEntered() || !section) return;
      leading.destroy();
      void this.write(section);
    });
  }

  /** Moves the cursor to the last field of a section, once it is rendered. */
  private async write(section: HTMLElement): Promise<void> {
    const field = [...section.querySelectorAll('ion-input')].at(-1);
    await field?.getInputElement();
    await field?.setFocus();
    section.scrollIntoView({ block: 'center' });
  }

  protected ionViewDidEnter(): void {
    this.isEntered.set(true);
  }

  /** Warns before leaving if an email address is invalid, because the lists can't be saved then. */
  async canDeactivate(): Promise<boolean> {
    this.checkLists();
    const wrong = this.siteContacts().find(({ error }) => error);
    if (!wrong) return true;

    const message = this.language.text(wrong.error, { piece: wrong.piece });
    const leaves = await this.alerts.confirmDiscard('website.settings.emailsUnsaved', message);
    if (leaves) {
      this.emails.stop();
      this.siteContacts.set(rowsOf(this.listsBefore()));
    }
    return leaves;
  }

  ionViewWillLeave(): void {
    this.draft.clear();
    this.flush();
  }

  ngOnDestroy(): void {
    this.flush();
  }

  protected change(changes: Partial<SiteSettings>): void {
    // Mark the form as changed first, so that its starting point stays the same.
    this.file.later();
    this.siteSetting.update((settings) => settings && { ...settings, ...changes });
  }

  protected changeAccount(name: (typeof this.accounts)[number], value: string): void {
    const known = this.siteSetting()?.socialAccounts;
    const accounts = known ?? { facebook: '', twitter: '', youtube: '', Instagram: '' };
    this.change({ socialAccounts: { ...accounts, [name]: value.trim() } });
  }

  protected toggle(name: (typeof this.switches)[number], isOn: boolean): void {
    if (!!this.siteSetting()?.[name] !== isOn) {
      this.change({ [name]: isOn });
    }
  }

  protected toggleContent(name: (typeof this.contents)[number], isOn: boolean): void {
    if (!!this.sitesContent()[name] === isOn) return;
    this.content.later();
    this.changedContent = { ...this.changedContent, [name]: isOn };
    this.sitesContent.update((content) => ({ ...content, [name]: isOn }));
  }

  protected setColour(name: keyof Colours, colour: string): void {
    if (this.colours()[name] === colour) return;
    this.lit.set('');
    this.colouring.later();
    this.colours.update((colours) => ({ ...colours, [name]: colour }));
  }

  protected showReel(section: string): void {
    this.reelSection.set(section === 'mobile' ? 'mobile' : 'desktop');
    this.lit.set('.promo');
  }

  protected setReel(layout: ReelLayout): void {
    this.lit.set('.promo');
    const isDesktop = this.reelSection() === 'desktop';
    this.change(isDesktop ? { desktopFeaturedReel: layout } : { mobileFeaturedReel: layout });
  }

  protected changeList(at: number, changes: Partial<EmailListRow>): void {
    this.emails.later();
    this.siteContacts.update((rows) =>
      rows.map((row, place) => (place === at ? { ...row, ...changes } : row)),
    );
  }

  /** Shows errors once the person has left the field. */
  protected checkLists(): void {
    if (this.emails.pending()) {
      this.siteContacts.update((rows) => checkRows(rows).rows);
    }
  }

  protected addList(): void {
    this.emails.later();
    this.siteContacts.update((rows) => [...rows, { label: '', emails: '', error: '', piece: '' }]);
  }

  protected removeList(at: number): void {
    this.emails.later();
    this.siteContacts.update((rows) => rows.filter((_, place) => place !== at));
  }

  protected chooseIcon(): void {
    this.iconField()?.nativeElement.click();
  }

  protected async faviconSelected(event: Event): Promise<void> {
    const field = event.target as HTMLInputElement;
    const [image] = field.files ?? [];
    // Clear the field, so that the same picture can be selected again after an error.
    field.value = '';
    if (!image) return;
    try {
      const favicon = await this.loader.withLoader(() => this.sites.generateFavicon(this.club().club, image));
      this.iconVersion.set(Date.now());
      this.change({ favicon });
    } catch (error) {
      console.warn('The icon was not made', error);
      void this.toasts.presentToast('website.notSaved');
    }
  }

  protected async uploadImage(): Promise<void> {
    const chosen = await this.modals.open(
      siteImageLibrary,
      {
        imageBlockData: this.images.imagesAt(this.siteSetting()?.defaultHeaderImage),
        singleImage: true,
        allowVideo: false,
        saveButton: 'Done',
        heading: 'website.images.pageHeader',
        purpose: 'cover',
        tags: ['default'],
      },
      { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false },
    );
    if (chosen) {
      this.change({ defaultHeaderImage: chosen[0]?.imgUrl ?? '' });
    }
  }

  protected async copyToClipboard(): Promise<void> {
    await this.clipboard.write({ string: this.siteURL() });
  }

  protected readonly open = toExternalUrl;

  protected explainSiteStatus(tap: Event): void {
    const heading = 'website.settings.status';
    void this.moreInfo.moreInfo(tap, { heading, message: 'website.settings.statusMore' });
  }

  protected async openLaunchProgressModal(): Promise<void> {
    await this.modals.open(launchSteps, {}, { cssClass: 'modal-fullscreen-center' });
  }

  protected async openSeoReview(): Promise<void> {
    await this.modals.open(seoReview, {}, { cssClass: 'modal-fullscreen-center' });
  }

  protected async openRedirects(): Promise<void> {
    await this.file.now();
    await this.modals.open(redirectMap, {}, { cssClass: 'modal-fullscreen-center' });
  }

  private async saveFile(): Promise<boolean> {
    const settings = this.siteSetting();
    if (!settings) return true;
    const saved = await this.settings.save({ ...settings, siteURL: this.ownAddress() }, this.before());
    this.saved.set(saved);
    return saved;
  }

  private async saveContent(): Promise<boolean> {
    const changed = this.changedContent;
    const saved = await this.settings.saveSiteContent(changed);
    // Switches that were changed during the request still have to be saved.
    if (saved && this.changedContent === changed) {
      this.changedContent = {};
    }
    return saved;
  }

  private async saveEmails(): Promise<boolean> {
    const { rows, lists } = checkRows(this.siteContacts());
    this.siteContacts.set(rows);
    return !!lists && this.settings.saveSiteDataEmail(lists, this.listsBefore());
  }

  /** Creates a `DelayedSave` that never saves to another club after a switch. */
  private saver(save: () => Promise<boolean>): DelayedSave {
    const { club } = this.club();
    const isHere = () => this.club().club === club;
    return new DelayedSave(() => (isHere() ? save() : Promise.resolve(true)), undefined, RETRIES);
  }

  /** Saves immediately when the person clicks outside this page, because they may switch clubs. */
  protected turnAway({ target }: Event): void {
    if (target instanceof Node && !this.element.contains(target)) {
      this.flush();
    }
  }

  private flush(): void {
    for (const saver of this.savers) {
      void saver.now();
    }
  }
}
