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
const written = ['Information', 'News article'];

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
  /** True for the page that is shown for missing addresses. */
  protected readonly isNotFound = computed(() => this.page().template === '404');
  protected readonly isWritten = computed(() => written.includes(this.page().template));
  /** True if the page needs no further editing after this form. */
  protected readonly isDone = computed(() => !this.isWritten() || !!this.noContent());
  protected readonly icons = templateIcons;
  /** Developers can choose any address for a page. */
  protected readonly isDev = Environment.devApp;
  protected readonly hasChanges = signal(false);
  private warned = false;
  private folder = '';
  /** The version that was last saved here. */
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
  /** The selected teams or sections, grouped by section. Teams without a section form their own group. */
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
  /** The venues on a contact page. */
  protected readonly venues = resource({
    params: shallowEqualComputed(
      () => (this.page().template === 'Contact' && !!this.page().data.locations?.length) || undefined,
    ),
    loader: () => this.events.getEventFixtureAddresses(),
  });
  /** The other settings of this template. */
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
    // The page may still contain settings of a previous template.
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

  /** If the page was already saved, return it even if the person closes the form. */
  protected override resultOnDismiss(): SitePage | undefined {
    return this.stored;
  }

  /** Updates the address of a new page while the person types its name. */
  protected typeName(pageName: string): void {
    const { template, url } = this.page();
    this.change({ pageName, url: this.isNew() ? addressOf(pageName, template, this.folder) : url });
  }

  /** Cleans up the name and updates the address. Some pages have a fixed address. */
  protected rename(name = this.page().pageName): void {
    if (this.isHome()) return;
    const pageName = this.generalUtils.toTitleCase(name.trim());
    const { title, template, url } = this.page();
    const isFixed = this.isNotFound() || !!this.pageData()?.data.eventFixtureId;
    this.change({
      pageName,
      url: isFixed ? url : addressOf(pageName, template, this.folder),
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
  protected selectCopy({ target }: Event): void {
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

  /** Saves the page. If this fails, the form stays open with everything in it. */
  protected readonly submitFormData = new Task(async () => {
    if (!this.page().title.trim()) {
      this.rename();
    }
    const page = this.page();
    // A new article stays a draft until it is made live.
    const draft = { tags: [fixedTag('News'), fixedTag('Article')], isDraft: true };
    const written = this.createNews() ? { ...page, data: { ...draft, ...page.data } } : page;
    const isSaved = page.sitesPageId > 0 && !this.hasChanges();
    const stored = isSaved ? page : await this.webPages.savePage(written, this.stored ?? this.pageData());
    if (stored) {
      await this.close(stored);
    } else if (this.isNew()) {
      await this.toasts.presentAtBottom('website.create.failed');
    }
  });

  /** Opens the page editor. A new page is saved first, because its text needs a record. */
  protected readonly openDIYpage = new Task(async () => {
    if (!this.page().title.trim()) {
      this.rename();
    }
    const page = this.page();
    const isSaved = page.sitesPageId > 0 && !this.hasChanges();
    const stored = isSaved ? page : await this.webPages.savePage(page, this.stored ?? this.pageData());
    if (!stored) {
      await this.toasts.presentAtBottom('website.create.failed');
      return;
    }

    this.stored = stored;
    this.page.set(stored);
    this.hasChanges.set(false);
    await this.modals.open(pageEditor, { webPage: stored }, { id: 'diy-page', cssClass: 'diy-page' });
    // The editor may have changed the page's title and data.
    this.stored = this.pages()?.find(({ uuid }) => uuid === stored.uuid);
    if (this.stored) {
      this.page.set(this.stored);
    }
  });

  /** Both buttons save the page, so only one can be used at a time. */
  protected readonly isSaving = computed(() => this.submitFormData.running() || this.openDIYpage.running());

  private tags(): string[] {
    const { pageName } = this.page();
    return pageName.length >= 5 && !pageName.includes(' ') ? [pageName] : [];
  }
}
