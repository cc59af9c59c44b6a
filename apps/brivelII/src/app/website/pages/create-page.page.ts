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

/** The types of pages whose text is written in the page editor. */
const textTemplates = ['Information', 'News article'];

/** Edits the name, address and type of a page. */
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
  /** The menu entry that the page is created for. */
  readonly menuItem = input<MenuItem>();
  readonly clearPage = input<boolean>();
  readonly createNews = input<boolean>();
  /** Hides the buttons that edit the page's content. */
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
  /** True for the page that visitors see if an address doesn't exist. */
  protected readonly isNotFound = computed(() => this.page().template === '404');
  protected readonly isTextPage = computed(() => textTemplates.includes(this.page().template));
  /** True if the person doesn't have to write a text in the page editor after this form. */
  protected readonly isLastStep = computed(() => !this.isTextPage() || !!this.noContent());
  protected readonly icons = templateIcons;
  /** Developers can choose any address for a page. */
  protected readonly isDev = Environment.devApp;
  protected readonly hasChanges = signal(false);
  private warned = false;
  private parentFolder = '';
  /** The page as this form last saved it. */
  private savedPage?: SitePage;

  protected readonly urlInvalid = computed(() => {
    const page = this.page();
    if (this.isHome()) return false;
    return !page.url || isTaken(page, this.pages() ?? [], this.pageData());
  });
  protected readonly canFinish = computed(() => {
    const { pageName, title, template } = this.page();
    const isNamed = !!pageName.trim() && (this.isNew() || !!title.trim());
    const isAddressed = !this.urlInvalid() || (this.isDev && !!this.page().url && this.isLastStep());
    return isNamed && !!template && !!this.pages() && isAddressed;
  });
  protected readonly headerImage = computed(() => {
    const source = this.page().bannerImageUrl || this.siteSettings()?.defaultHeaderImage;
    return source && toSafeImageUrl(source);
  });
  /** The selected teams or sections, grouped by section. Teams without a section form their own group. */
  protected readonly selectedTeamGroups = computed(() => {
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
  protected readonly newsIndexOptions = computed(() => {
    const { incTeamsNewsSection, incMatchReports } = this.page().data;
    return [
      { text: 'website.template.teamsNews', isOn: !!incTeamsNewsSection },
      { text: 'website.template.reports', isOn: !!incMatchReports },
    ];
  });
  /** All venues of the club. They are only loaded for contact pages that show some of them. */
  protected readonly venues = resource({
    params: shallowEqualComputed(
      () => (this.page().template === 'Contact' && !!this.page().data.locations?.length) || undefined,
    ),
    loader: () => this.events.getEventFixtureAddresses(),
  });
  /** The most important settings of the template in one line, such as the venues and phone number of a contact page. */
  protected readonly templateDetails = computed(() => {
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
  protected readonly eventTypes = computed(() => {
    const { template, data } = this.page();
    // The page may still contain settings of a previous template.
    if (template !== 'Calendar') return [];
    return (['fixtures', 'training', 'socials'] as const).filter((kind) => data[kind]);
  });

  ngOnInit(): void {
    this.parentFolder = folderOf(this.pageData()?.url ?? '');
  }

  protected changePage(changes: Partial<SitePage>): void {
    this.page.update((page) => ({ ...page, ...changes }));
    this.hasChanges.set(true);
  }

  /** If the page was already saved, return it even if the person closes the form. */
  protected override resultOnDismiss(): SitePage | undefined {
    return this.savedPage;
  }

  /** Updates the address of a new page while the person types its name. */
  protected changeName(pageName: string): void {
    const { template, url } = this.page();
    this.changePage({ pageName, url: this.isNew() ? addressOf(pageName, template, this.parentFolder) : url });
  }

  /** Cleans up the name and updates the address. Some pages have a fixed address. */
  protected normaliseName(name = this.page().pageName): void {
    if (this.isHome()) return;
    const pageName = this.generalUtils.toTitleCase(name.trim());
    const { title, template, url } = this.page();
    const isFixed = this.isNotFound() || !!this.pageData()?.data.eventFixtureId;
    this.changePage({
      pageName,
      url: isFixed ? url : addressOf(pageName, template, this.parentFolder),
      // Use the name as the title if there is none.
      ...(!title.trim() && { title: pageName }),
    });
  }

  protected async warnChange(): Promise<void> {
    if (this.isNew() || this.warned) return;
    this.warned = true;
    void this.alerts.showMessage('website.create.note', 'website.create.warning');
  }

  /** Selects the title if it is still the same as the name, so that typing replaces it. */
  protected selectCopiedTitle({ target }: Event): void {
    // Wait, because the browser sets the cursor when the mouse button is released.
    setTimeout(async () => {
      const { pageName, title } = this.page();
      const field = await (target as HTMLIonInputElement).getInputElement();
      if (this.isNew() && title && title === pageName && document.activeElement === field) {
        field.select();
      }
    }, 150);
  }

  /** Corrects the case of a pasted title, because it is often in capitals. */
  protected changeTitle({ detail }: CustomEvent<{ value?: string | null; event?: Event }>): void {
    const value = detail.value ?? '';
    const isPasted = (detail.event as InputEvent | undefined)?.inputType === 'insertFromPaste';
    this.changePage({ title: isPasted ? this.generalUtils.toTitleCase(value) : value });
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

    this.changePage({
      template: choice.templateName,
      ...(choice.pageData && { data: { ...this.page().data, ...choice.pageData } }),
    });
    if (this.isNew()) {
      this.normaliseName();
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
      this.changePage({ bannerImageUrl: chosen[0]?.imgUrl ?? '' });
    }
  }

  protected async setheaderImage(files: FileList): Promise<void> {
    const image = await this.images.setImage({ files }, 'cover', this.tags());
    if (image) {
      this.changePage({ bannerImageUrl: image.imgUrl });
    }
  }

  protected explainField(tap: Event, about: string): void {
    const heading = `website.create.${about}`;
    void this.moreInfo.moreInfo(tap, { heading, message: `${heading}More` });
  }

  /** Saves the page. If this fails, the form stays open with everything in it. */
  protected readonly submitFormData = new Task(async () => {
    if (!this.page().title.trim()) {
      this.normaliseName();
    }
    const page = this.page();
    // A new article stays a draft until it is made live.
    const draft = { tags: [fixedTag('News'), fixedTag('Article')], isDraft: true };
    const written = this.createNews() ? { ...page, data: { ...draft, ...page.data } } : page;
    const isSaved = page.sitesPageId > 0 && !this.hasChanges();
    const stored = isSaved ? page : await this.webPages.savePage(written, this.savedPage ?? this.pageData());
    if (stored) {
      await this.close(stored);
    } else if (this.isNew()) {
      await this.toasts.presentAtBottom('website.create.failed');
    }
  });

  /** Opens the page editor. New pages and unsaved changes are saved first, because the editor needs a saved page. */
  protected readonly openDIYpage = new Task(async () => {
    if (!this.page().title.trim()) {
      this.normaliseName();
    }
    const page = this.page();
    const isSaved = page.sitesPageId > 0 && !this.hasChanges();
    const stored = isSaved ? page : await this.webPages.savePage(page, this.savedPage ?? this.pageData());
    if (!stored) {
      await this.toasts.presentAtBottom('website.create.failed');
      return;
    }

    this.savedPage = stored;
    this.page.set(stored);
    this.hasChanges.set(false);
    await this.modals.open(pageEditor, { webPage: stored }, { id: 'diy-page', cssClass: 'diy-page' });
    // The editor may have changed the page's title and data.
    this.savedPage = this.pages()?.find(({ uuid }) => uuid === stored.uuid);
    if (this.savedPage) {
      this.page.set(this.savedPage);
    }
  });

  /** True while one of the form's two buttons is saving the page. Both are disabled then. */
  protected readonly isSaving = computed(() => this.submitFormData.running() || this.openDIYpage.running());

  private tags(): string[] {
    const { pageName } = this.page();
    return pageName.length >= 5 && !pageName.includes(' ') ? [pageName] : [];
  }
}
