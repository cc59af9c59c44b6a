import {
  Component,
  computed,
  inject,
  input,
  linkedSignal,
  type OnInit,
  resource,
  signal,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toSafeImageUrl } from '@app/platform/data/urls';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { MenuItem, SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { NoAddressComponent } from '../components/no-address.component';
import { addressOf, folderOf, isTaken } from '../data/page-address';
import { SiteSettingsService } from '../data/site-settings.service';
import { templateIcons } from '../data/template-choice';
import { WebImagesService } from '../data/web-images.service';
import { blankPage, fixedTag } from '../data/web-pages';
import { WebPagesService } from '../data/web-pages.service';
import { pageEditor, selectTemplate, siteImageLibrary } from '../website.screens';

/** Their text is written in the editor of pages. */
const written = ['Information', 'News article'];

/** The name, the address and the kind of a page. */
@Component({
  selector: 'app-create-page',
  imports: [
    ionic,
    DndDirective,
    LoadingStateComponent,
    ModalHeadComponent,
    NoAddressComponent,
    TranslatePipe,
  ],
  templateUrl: './create-page.page.html',
  styleUrl: './create-page.page.css',
})
export class CreatePageComponent extends FormScreen<SitePage> implements OnInit {
  private readonly events = inject(EventFixtureService);
  private readonly images = inject(WebImagesService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly modals = inject(ModalService);
  private readonly webPages = inject(WebPagesService);
  private readonly toasts = inject(ToastService);
  private readonly generalUtils = inject(GeneralUtilsService);

  readonly pageData = input<SitePage>();
  /** The entry of the menu that the page is made for. */
  readonly menuItem = input<MenuItem>();
  readonly clearPage = input<boolean>();
  readonly createNews = input<boolean>();
  /** Only what stands here can be changed. */
  readonly noContent = input<boolean>();
  readonly currentClub = input.required<ClubRecord>();

  private readonly pages = toSignal(this.webPages.getViewAllPages());
  private readonly siteSettings = toSignal(inject(SiteSettingsService).getViewSiteSettings());
  private readonly labelService = inject(ContactLabelService);
  private readonly labels = toSignal(this.labelService.currentContactLabels);
  protected readonly page = linkedSignal<SitePage>(
    () =>
      this.pageData() ?? {
        ...blankPage(),
        dravoVoucherId: this.currentClub().dravoVoucherId,
        template: this.createNews() ? 'News article' : '',
      },
  );
  protected readonly isNew = computed(() => !this.pageData()?.url);
  protected readonly isHome = computed(() => this.page().template === 'home');
  /** Shown at addresses where nothing is. */
  protected readonly isNotFound = computed(() => this.page().template === '404');
  protected readonly isWritten = computed(() => written.includes(this.page().template));
  /** Nothing is left to be written after it. */
  protected readonly isDone = computed(() => !this.isWritten() || !!this.noContent());
  protected readonly icons = templateIcons;
  /** Who develops the app may put a page at any address. */
  protected readonly isDev = Environment.devApp;
  protected readonly hasChanges = signal(false);
  private warned = false;
  private folder = '';
  /** As it was stored here last. */
  private stored?: SitePage;

  protected readonly urlInvalid = computed(() => {
    const page = this.page();
    if (this.isHome()) return false;
    return !page.url || isTaken(page, this.pages() ?? [], this.pageData());
  });
  protected readonly canFinish = computed(() => {
    const { pageName, title, template } = this.page();
    const isNamed = !!pageName.trim() && (this.isNew() || !!title.trim());
    const isAddressed = !this.urlInvalid() || (this.isDev && !!this.page().url && this.isDone());
    return isNamed && !!template && !!this.pages() && isAddressed;
  });
  protected readonly picture = computed(() => {
    const source = this.page().bannerImageUrl || this.siteSettings()?.defaultHeaderImage;
    return source && toSafeImageUrl(source);
  });
  /** The teams or sections that the page is about. Those of one section stand together, and those of none. */
  protected readonly chosenLabels = computed(() => {
    const { template, data } = this.page();
    const ids = template === 'Calendar' ? data.teamIds : template === 'News index' ? data.newsSectionIds : [];
    const labels = this.labels();
    if (!ids?.length || !labels) return [];

    const chosen = this.labelService
      .flattenLabelTree(false, false, labels)
      .filter((label) => isLive(label) && ids.includes(label.contactLabelId));
    const sectionOf = ({ parentSectionContactLabelId: id }: ContactLabel) =>
      template === 'Calendar' ? labels.find(({ contactLabelId }) => contactLabelId === id)?.name : undefined;
    const groups: { section: string | undefined; names: string[] }[] = [];
    for (const label of chosen) {
      const section = sectionOf(label);
      const last = groups.at(-1);
      if (last && last.section === section) {
        last.names.push(label.name);
      } else {
        groups.push({ section, names: [label.name] });
      }
    }
    return groups;
  });
  protected readonly indexChoices = computed(() => {
    const { incTeamsNewsSection, incMatchReports } = this.page().data;
    return [
      { text: 'website.template.teamsNews', isOn: !!incTeamsNewsSection },
      { text: 'website.template.reports', isOn: !!incMatchReports },
    ];
  });
  /** Of a page for who wants to reach the club. */
  protected readonly venues = resource({
    params: shallowEqualComputed(
      () => (this.page().template === 'Contact' && !!this.page().data.locations?.length) || undefined,
    ),
    loader: () => this.events.getEventFixtureAddresses(),
  });
  /** What else was set for this kind of page. */
  protected readonly details = computed(() => {
    const { template, data } = this.page();
    const known = (this.venues.hasValue() && this.venues.value()) || [];
    const names = data.locations?.flatMap(
      (id) => known.find(({ addressId }) => addressId === id)?.venueName ?? [],
    );
    const { competitionIdentifier, nvPlayCustomerId } = data as Record<string, string | undefined>;
    const all: Record<string, (string | undefined)[]> = {
      Contact: [...(names ?? []), data.phoneNumber],
      Competition: [competitionIdentifier],
      NVPlay: [nvPlayCustomerId],
    };
    return (all[template] ?? []).filter(Boolean).join(' · ');
  });
  protected readonly kinds = computed(() => {
    const { template, data } = this.page();
    // A page that was a calendar before keeps what was set for it.
    if (template !== 'Calendar') return [];
    return (['fixtures', 'training', 'socials'] as const).filter((kind) => data[kind]);
  });

  ngOnInit(): void {
    this.folder = folderOf(this.pageData()?.url ?? '');
  }

  protected change(changes: Partial<SitePage>): void {
    this.page.update((page) => ({ ...page, ...changes }));
    this.hasChanges.set(true);
  }

  /** Who closes the form after writing the page has made it all the same. */
  protected override resultOnDismiss(): SitePage | undefined {
    return this.stored;
  }

  /** A new page can go on while its name is still being typed. */
  protected typeName(pageName: string): void {
    const { template, url } = this.page();
    this.change({ pageName, url: this.isNew() ? addressOf(pageName, template, this.folder) : url });
  }

  /** The address follows the name, where nothing looks for the page by its address. */
  protected rename(name = this.page().pageName): void {
    if (this.isHome()) return;
    const pageName = this.generalUtils.toTitleCase(name.trim());
    const { title, template, url } = this.page();
    const isFixed = this.isNotFound() || !!this.pageData()?.data.eventFixtureId;
    this.change({
      pageName,
      url: isFixed ? url : addressOf(pageName, template, this.folder),
      // Most pages carry their name on top, too.
      ...(!title.trim() && { title: pageName }),
    });
  }

  protected async warnChange(): Promise<void> {
    if (this.isNew() || this.warned) return;
    this.warned = true;
    void this.alerts.tell('website.create.note', 'website.create.warning');
  }

  /** The title begins as the name: whoever writes another one replaces it. */
  protected selectCopy({ target }: Event): void {
    // A browser puts the cursor where the mouse was let go.
    setTimeout(async () => {
      const { pageName, title } = this.page();
      const field = await (target as HTMLIonInputElement).getInputElement();
      if (this.isNew() && title && title === pageName && document.activeElement === field) {
        field.select();
      }
    }, 150);
  }

  /** Titles are often pasted from a text in capitals. */
  protected typeTitle({ detail }: CustomEvent<{ value?: string | null; event?: Event }>): void {
    const value = detail.value ?? '';
    const isPasted = (detail.event as InputEvent | undefined)?.inputType === 'insertFromPaste';
    this.change({ title: isPasted ? this.generalUtils.toTitleCase(value) : value });
  }

  protected async selectTemplate(pageData?: SitePage): Promise<void> {
    const inputs = {
      anchorText: this.menuItem()?.anchorText ?? '',
      pageName: this.page().pageName,
      currentClub: this.currentClub(),
      pageData,
    };
    const look = { id: 'selectTemplate', cssClass: 'modal-fullscreen-center' };
    const choice = await this.modals.open(selectTemplate, inputs, look);
    if (!choice) return;

    this.change({
      template: choice.templateName,
      ...(choice.pageData && { data: { ...this.page().data, ...choice.pageData } }),
    });
    if (this.isNew()) {
      this.rename();
    }
  }

  protected async uploadImage(): Promise<void> {
    const { template } = this.page();
    const purpose = template === 'News article' ? 'articleHeader' : 'cover';
    const chosen = await this.modals.open(
      siteImageLibrary,
      {
        imageBlockData: this.images.imagesAt(this.page().bannerImageUrl),
        singleImage: true,
        heading: 'website.images.pageHeader',
        allowVideo: false,
        saveButton: 'Done',
        purpose,
        tags: this.tags(),
      },
      { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false },
    );
    if (chosen) {
      this.change({ bannerImageUrl: chosen[0]?.imgUrl ?? '' });
    }
  }

  protected async setheaderImage(files: FileList): Promise<void> {
    const image = await this.images.setImage({ files }, 'cover', this.tags());
    if (image) {
      this.change({ bannerImageUrl: image.imgUrl });
    }
  }

  protected explain(tap: Event, about: string): void {
    const heading = `website.create.${about}`;
    void this.moreInfo.moreInfo(tap, { heading, message: `${heading}More` });
  }

  /** Saves while the form is there: who is refused has everything still. */
  protected readonly submitFormData = new Task(async () => {
    if (!this.page().title.trim()) {
      this.rename();
    }
    const page = this.page();
    // Nobody sees an article before it is live.
    const draft = { tags: [fixedTag('News'), fixedTag('Article')], isDraft: true };
    const written = this.createNews() ? { ...page, data: { ...draft, ...page.data } } : page;
    const isSaved = page.sitesPageId > 0 && !this.hasChanges();
    const stored = isSaved ? page : await this.webPages.savePage(written, this.stored ?? this.pageData());
    if (stored) {
      await this.close(stored);
    } else if (this.isNew()) {
      await this.toasts.presentBelow('website.create.failed');
    }
  });

  /** A new page is stored first, so that its text has a place. */
  protected readonly openDIYpage = new Task(async () => {
    if (!this.page().title.trim()) {
      this.rename();
    }
    const page = this.page();
    const isSaved = page.sitesPageId > 0 && !this.hasChanges();
    const stored = isSaved ? page : await this.webPages.savePage(page, this.stored ?? this.pageData());
    if (!stored) {
      await this.toasts.presentBelow('website.create.failed');
      return;
    }

    this.stored = stored;
    this.page.set(stored);
    this.hasChanges.set(false);
    await this.modals.open(pageEditor, { webPage: stored }, { id: 'diy-page', cssClass: 'diy-page' });
    // The editor may have named the file of the text, or changed the title.
    this.stored = this.pages()?.find(({ uuid }) => uuid === stored.uuid);
    if (this.stored) {
      this.page.set(this.stored);
    }
  });

  /** Both ways on save the page: one at a time. */
  protected readonly isSaving = computed(() => this.submitFormData.running() || this.openDIYpage.running());

  private tags(): string[] {
    const { pageName } = this.page();
    return pageName.length >= 5 && !pageName.includes(' ') ? [pageName] : [];
  }
}
