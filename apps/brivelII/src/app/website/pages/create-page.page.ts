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
import { createPageAddress, isNameOrAddressTaken, parentFolder } from '../data/page-address';
import { SiteSettingsService } from '../data/site-settings.service';
import { templateIcons } from '../data/template-choice';
import { WebImagesService } from '../data/web-images.service';
import { createBlankPage, createBuiltInTag } from '../data/web-pages';
import { WebPagesService } from '../data/web-pages.service';
import { pageEditor, selectTemplate, siteImageLibrary } from '../website.screens';

/** The types of pages whose text is written in the page editor. */
const textTemplates = ['Information', 'News article'];
/** If the name of a page has at least this length, it also becomes a tag for the page's pictures. */
const MIN_TAG_LENGTH = 5;
/**
 * How long to wait after a click before the title is selected. The browser removes an earlier selection when the mouse
 * button is released.
 */
const CLICK_DURATION_MS = 150;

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
  private readonly contactLabels = toSignal(this.labelService.currentContactLabels);
  protected readonly page = linkedSignal<SitePage>(
    () =>
      this.pageData() ?? {
        ...createBlankPage(),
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
  /** The page that this form has last saved. */
  private savedPage?: SitePage;

  protected readonly urlInvalid = computed(() => {
    const page = this.page();
    if (this.isHome()) return false;
    return !page.url || isNameOrAddressTaken(page, this.pages() ?? [], this.pageData());
  });
  protected readonly canFinish = computed(() => {
    const { pageName, title, template, url } = this.page();
    const hasName = !!pageName.trim();
    // The name of a new page becomes its title if the person enters none.
    const hasTitle = this.isNew() || !!title.trim();
    const canKeepInvalidUrl = this.isDev && !!url && this.isLastStep();
    const hasUsableUrl = !this.urlInvalid() || canKeepInvalidUrl;
    const arePagesLoaded = !!this.pages();
    return hasName && hasTitle && hasUsableUrl && !!template && arePagesLoaded;
  });
  protected readonly headerImage = computed(() => {
    const imageUrl = this.page().bannerImageUrl || this.siteSettings()?.defaultHeaderImage;
    return imageUrl ? toSafeImageUrl(imageUrl) : undefined;
  });
  /** The selected teams or sections, grouped by section. Teams without a section form their own group. */
  protected readonly selectedTeamGroups = computed(() => {
    const labels = this.contactLabels();
    const selectedIds = this.selectedLabelIds();
    if (!selectedIds.length || !labels) return [];

    const selectedLabels = this.labelService
      .flattenLabelTree(false, false, labels)
      .filter((label) => isLive(label) && selectedIds.includes(label.contactLabelId));
    const groups: { section: string | undefined; names: string[] }[] = [];
    for (const label of selectedLabels) {
      const section = this.sectionNameOf(label, labels);
      const previousGroup = groups.at(-1);
      if (previousGroup && previousGroup.section === section) {
        previousGroup.names.push(label.name);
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
    params: shallowEqualComputed(() => {
      const { template, data } = this.page();
      const showsVenues = template === 'Contact' && !!data.locations?.length;
      return showsVenues ? true : undefined;
    }),
    loader: () => this.events.getEventFixtureAddresses(),
  });
  /** The most important settings of the template in one line, such as the venues and phone number of a contact page. */
  protected readonly templateDetails = computed(() => {
    const { template, data } = this.page();
    const { competitionIdentifier, nvPlayCustomerId } = data as Record<string, string | undefined>;
    let details: (string | undefined)[] = [];
    if (template === 'Contact') {
      details = [...this.selectedVenueNames(), data.phoneNumber];
    } else if (template === 'Competition') {
      details = [competitionIdentifier];
    } else if (template === 'NVPlay') {
      details = [nvPlayCustomerId];
    }
    return details.filter(Boolean).join(' · ');
  });
  protected readonly eventTypes = computed(() => {
    const { template, data } = this.page();
    // The page may still contain settings of a previous template.
    if (template !== 'Calendar') return [];
    return (['fixtures', 'training', 'socials'] as const).filter((kind) => data[kind]);
  });

  ngOnInit(): void {
    this.parentFolder = parentFolder(this.pageData()?.url ?? '');
  }

  /** The ids of the teams in a calendar, or of the sections in a list of news. */
  private selectedLabelIds(): number[] {
    const { template, data } = this.page();
    if (template === 'Calendar') return data.teamIds ?? [];
    if (template === 'News index') return data.newsSectionIds ?? [];
    return [];
  }

  /**
   * The name of the section that a team in a calendar belongs to. Lists of news only show sections, which need no such
   * name.
   */
  private sectionNameOf(team: ContactLabel, labels: readonly ContactLabel[]): string | undefined {
    if (this.page().template !== 'Calendar') return undefined;
    const section = labels.find(({ contactLabelId }) => contactLabelId === team.parentSectionContactLabelId);
    return section?.name;
  }

  private selectedVenueNames(): string[] {
    const allVenues = this.venues.hasValue() ? this.venues.value() : undefined;
    if (!allVenues) return [];

    const selectedIds = this.page().data.locations ?? [];
    return selectedIds.flatMap((selectedId) => {
      const venue = allVenues.find(({ addressId }) => addressId === selectedId);
      return venue?.venueName ?? [];
    });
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
    const newUrl = this.isNew() ? createPageAddress(pageName, template, this.parentFolder) : url;
    this.changePage({ pageName, url: newUrl });
  }

  /** Cleans up the name and updates the address. Some pages have a fixed address. */
  protected normaliseName(typedName = this.page().pageName): void {
    if (this.isHome()) return;

    const { title, template, url } = this.page();
    const pageName = this.generalUtils.toTitleCase(typedName.trim());
    const isEventReport = !!this.pageData()?.data.eventFixtureId;
    const hasFixedUrl = this.isNotFound() || isEventReport;
    const changes: Partial<SitePage> = {
      pageName,
      url: hasFixedUrl ? url : createPageAddress(pageName, template, this.parentFolder),
    };
    if (!title.trim()) {
      changes.title = pageName;
    }
    this.changePage(changes);
  }

  protected async warnChange(): Promise<void> {
    if (this.isNew() || this.warned) return;
    this.warned = true;
    void this.alerts.showMessage('website.create.note', 'website.create.warning');
  }

  /** Selects the title if it is still the same as the name, so that typing replaces it. */
  protected selectCopiedTitle({ target }: Event): void {
    setTimeout(async () => {
      const { pageName, title } = this.page();
      const titleField = await (target as HTMLIonInputElement).getInputElement();
      const isCopyOfName = this.isNew() && !!title && title === pageName;
      const hasFocus = document.activeElement === titleField;
      if (isCopyOfName && hasFocus) {
        titleField.select();
      }
    }, CLICK_DURATION_MS);
  }

  /** Corrects the case of a pasted title, because it is often in capitals. */
  protected changeTitle({ detail }: CustomEvent<{ value?: string | null; event?: Event }>): void {
    const typedTitle = detail.value ?? '';
    const inputEvent = detail.event as InputEvent | undefined;
    const isPasted = inputEvent?.inputType === 'insertFromPaste';
    const title = isPasted ? this.generalUtils.toTitleCase(typedTitle) : typedTitle;
    this.changePage({ title });
  }

  protected async selectTemplate(pageData?: SitePage): Promise<void> {
    const inputs = {
      anchorText: this.menuItem()?.anchorText ?? '',
      pageName: this.page().pageName,
      currentClub: this.currentClub(),
      pageData,
    };
    const modalStyle = { id: 'selectTemplate', cssClass: 'modal-fullscreen-center' };
    const choice = await this.modals.open(selectTemplate, inputs, modalStyle);
    if (!choice) return;

    const changes: Partial<SitePage> = { template: choice.templateName };
    if (choice.pageData) {
      changes.data = { ...this.page().data, ...choice.pageData };
    }
    this.changePage(changes);
    if (this.isNew()) {
      this.normaliseName();
    }
  }

  protected async uploadImage(): Promise<void> {
    const { template, bannerImageUrl } = this.page();
    const inputs = {
      imageBlockData: this.images.findImageAsList(bannerImageUrl),
      singleImage: true,
      heading: 'website.images.pageHeader',
      allowVideo: false,
      saveButton: 'Done',
      purpose: template === 'News article' ? 'articleHeader' : 'cover',
      tags: this.imageTags(),
    };
    const modalStyle = { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false };
    const selectedImages = await this.modals.open(siteImageLibrary, inputs, modalStyle);
    if (selectedImages) {
      this.changePage({ bannerImageUrl: selectedImages[0]?.imgUrl ?? '' });
    }
  }

  protected async setheaderImage(files: FileList): Promise<void> {
    const image = await this.images.setImage({ files }, 'cover', this.imageTags());
    if (image) {
      this.changePage({ bannerImageUrl: image.imgUrl });
    }
  }

  protected explainField(tap: Event, fieldName: string): void {
    const heading = `website.create.${fieldName}`;
    const message = `website.create.${fieldName}More`;
    void this.moreInfo.moreInfo(tap, { heading, message });
  }

  /** Saves the page. If this fails, the form stays open with everything in it. */
  protected readonly submitFormData = new Task(async () => {
    const savedPage = await this.saveIfChanged();
    if (savedPage) {
      await this.close(savedPage);
    } else if (this.isNew()) {
      await this.toasts.presentAtBottom('website.create.failed');
    }
  });

  /** Opens the page editor. New pages and unsaved changes are saved first, because the editor needs a saved page. */
  protected readonly openDIYpage = new Task(async () => {
    const savedPage = await this.saveIfChanged();
    if (!savedPage) {
      await this.toasts.presentAtBottom('website.create.failed');
      return;
    }

    this.savedPage = savedPage;
    this.page.set(savedPage);
    this.hasChanges.set(false);
    await this.modals.open(pageEditor, { webPage: savedPage }, { id: 'diy-page', cssClass: 'diy-page' });
    // The editor may have changed the page's title and data.
    this.savedPage = this.pages()?.find(({ uuid }) => uuid === savedPage.uuid);
    if (this.savedPage) {
      this.page.set(this.savedPage);
    }
  });

  /** Saves the page if it is new or has changes. Returns false if this fails. */
  private async saveIfChanged(): Promise<SitePage | false> {
    const hasTitle = !!this.page().title.trim();
    if (!hasTitle) {
      this.normaliseName();
    }
    const page = this.page();
    const isSaved = page.sitesPageId > 0 && !this.hasChanges();
    if (isSaved) return page;

    const previousVersion = this.savedPage ?? this.pageData();
    const newVersion = this.createNews() ? asDraftArticle(page) : page;
    return this.webPages.savePage(newVersion, previousVersion);
  }

  /** True while one of the form's two buttons is saving the page. Both are disabled then. */
  protected readonly isSaving = computed(() => this.submitFormData.running() || this.openDIYpage.running());

  /** The name of the page as a tag for its pictures, if it is suitable for that. */
  private imageTags(): string[] {
    const { pageName } = this.page();
    const isSuitableTag = pageName.length >= MIN_TAG_LENGTH && !pageName.includes(' ');
    return isSuitableTag ? [pageName] : [];
  }
}

/** Marks a new article as a draft, until somebody publishes it. */
function asDraftArticle(page: SitePage): SitePage {
  const defaultData = { tags: [createBuiltInTag('News'), createBuiltInTag('Article')], isDraft: true };
  return { ...page, data: { ...defaultData, ...page.data } };
}
