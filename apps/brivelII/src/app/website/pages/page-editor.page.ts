import {
  CdkDrag,
  type CdkDragDrop,
  CdkDragHandle,
  CdkDropList,
  moveItemInArray,
} from '@angular/cdk/drag-drop';
import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { mediaAddress } from '@app/platform/data/addresses';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { selectContact } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { firstKnown } from '@common/first-known';
import { isLive } from '@common/members';
import type { ContentBlock, PageLayout, PageTag, SitePage, SitePageData } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { EditBlockComponent } from '../components/edit-block.component';
import { SiteBlocksComponent } from '../components/site-blocks.component';
import {
  BlockDialogsService,
  type BlockType,
  blockTypes,
  isTyped,
  newBlock,
} from '../data/block-dialogs.service';
import { DelayedSave } from '../data/delayed-save';
import { PublishService } from '../data/publish.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { SiteWriter } from '../data/site-writer';
import { Turns } from '../data/turns';
import { fixedTag, layoutName, teamTag } from '../data/web-pages';
import { WebPagesService } from '../data/web-pages.service';
import { pageTags, siteImageLibrary } from '../website.screens';

type SubPage = PageLayout['subPages'][number];

const fixedTags = ['News', 'Article', 'Match Report'];
const keyOf = ({ type, tagTitle, tagDataId }: PageTag) =>
  tagDataId === null ? `${type}:${tagTitle}` : String(tagDataId);

/** Writes a page of the website or an article. It saves by itself, and nobody else can write it meanwhile. */
@Component({
  selector: 'app-diy-layout-one',
  imports: [
    ionic,
    CdkDrag,
    CdkDragHandle,
    CdkDropList,
    EditBlockComponent,
    SiteBlocksComponent,
    TranslatePipe,
  ],
  templateUrl: './page-editor.page.html',
  styleUrl: './page-editor.page.css',
})
export class DiyLayoutOnePage extends ModalScreen<boolean> implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly book = inject(AddressBookService);
  private readonly dialogs = inject(BlockDialogsService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly publishing = inject(PublishService);
  private readonly sitePages = inject(WebPagesService);
  private readonly toasts = inject(ToastService);

  readonly webPage = input.required<SitePage>();

  private readonly settings = toSignal(inject(SiteSettingsService).getViewSiteSettings());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  protected readonly page = signal<SitePage | undefined>(undefined);
  protected readonly layout = signal<PageLayout | undefined>(undefined);
  private readonly selectedId = signal('');
  /** The block that is typed in. */
  protected readonly editing = signal('');
  protected readonly isPreview = signal(false);
  protected readonly addAt = signal<Event | undefined>(undefined);
  protected readonly types = blockTypes;

  protected readonly isNews = computed(() => this.layout()?.layout === 'News');
  protected readonly subPages = computed(() => this.layout()?.subPages ?? []);
  protected readonly selected = computed(
    () => this.subPages().find(({ id }) => id === this.selectedId()) ?? this.subPages()[0],
  );
  protected readonly picture = computed(() => {
    const source = this.page()?.bannerImageUrl || this.settings()?.defaultHeaderImage;
    return source && mediaAddress(source);
  });
  protected readonly author = computed(() => {
    const id = Number(this.layout()?.authorId);
    const contact = id ? this.book.getContactSync(id) : undefined;
    return contact ? `${contact.firstName} ${contact.lastName}` : '';
  });
  protected readonly day = computed(() => {
    const date = new Date(this.page()?.data.createdTimestamp ?? Date.now());
    return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
  });
  /** Fixed ones, and the club's teams and sections. */
  private readonly tagChoices = computed(() => {
    const labels = (this.labels() ?? []).filter(isLive);
    const teams = labels.filter(({ displayTeam }) => displayTeam);
    const sections = labels.filter((label) => !label.displayTeam && label.displayAddressBook);
    return [...fixedTags.map(fixedTag), ...[...teams, ...sections].map(teamTag)];
  });
  protected readonly tagNames = computed(() =>
    (this.page()?.data.tags ?? []).map(({ tagTitle }) => tagTitle).join(', '),
  );
  protected readonly imageTags = computed(() => {
    const name = this.page()?.pageName ?? '';
    return name.length >= 5 && !name.includes(' ') ? [name] : [];
  });
  protected readonly mayShow = inject(SiteWriter).mayEdit(this.sitePages.currentClub);

  protected readonly saver: DelayedSave = new DelayedSave(() => this.save());
  /** A save that lets go of the page has to be the last one. */
  private readonly turns = new Turns();
  private hadChange = false;
  private isOver = false;

  constructor() {
    super();
  }

  async ngOnInit(): Promise<void> {
    const opened = await this.open(this.webPage()).catch(() => {
      void this.toasts.presentToast('website.editor.unreadable');
      return false;
    });
    if (!opened) await this.close(false);
  }

  protected override async mayLeave(): Promise<boolean> {
    await this.saveClearLock.run();
    return false;
  }

  /** The report of an event is for its team until a webmaster says otherwise. */
  protected visibleTo({ data }: SitePage): SitePageData['visible'] {
    return data.visible ?? (data.eventFixtureId ? 'teamOnly' : 'public');
  }

  protected change(changes: Partial<SitePage>): void {
    this.page.update((page) => page && { ...page, ...changes });
    this.saver.later();
  }

  protected changeData(changes: Partial<SitePageData>): void {
    const page = this.page();
    if (page) this.change({ data: { ...page.data, ...changes } });
  }

  protected setDay(day: string | null | undefined): void {
    const time = new Date(`${day}T12:00`).getTime();
    if (time && day !== this.day()) this.changeData({ createdTimestamp: time });
  }

  protected async addTags(): Promise<void> {
    const known = new Map((this.page()?.data.tags ?? []).map((tag) => [keyOf(tag), tag]));
    const choices = new Map(this.tagChoices().map((tag) => [keyOf(tag), tag]));
    const listAllTags = [...choices].map(([key, tag]) => ({
      ...{ ...tag, type: tag.type.toLowerCase(), tagsChecked: known.has(key) },
    }));
    const answer = await this.modals.open(pageTags, { listAllTags });
    if (!answer) return;
    const chosen = answer.filter(({ tagsChecked }) => tagsChecked).map(keyOf);
    // Of earlier seasons, and so not among the choices.
    const others = [...known.keys()].filter((key) => !choices.has(key));
    const tags = [...chosen, ...others].flatMap((key) => known.get(key) ?? choices.get(key) ?? []);
    this.changeData({ tags });
  }

  protected select({ id }: SubPage): void {
    this.editing.set('');
    this.selectedId.set(id);
  }

  protected addSubPage(): void {
    const subPage: SubPage = { id: crypto.randomUUID(), menuText: '', blocks: [] };
    this.changeLayout({ subPages: [...this.subPages(), subPage] });
    this.select(subPage);
  }

  protected rename(menuText: string): void {
    this.changeSelected((subPage) => ({ ...subPage, menuText }));
  }

  protected async removePage(): Promise<void> {
    const subPage = this.selected();
    if (!subPage) return;
    const isSure =
      !subPage.blocks.length ||
      (await this.alerts.confirm('website.editor.deletePart', 'website.editor.deletePartSure', 'Delete'));
    if (isSure) this.changeLayout({ subPages: this.subPages().filter(({ id }) => id !== subPage.id) });
  }

  protected async handleContentType(type: BlockType): Promise<void> {
    this.addAt.set(undefined);
    if (!this.selected()) this.addSubPage();
    const data = isTyped(type) ? undefined : await this.dialogs.fill(type, undefined, this.imageTags());
    if (!isTyped(type) && !data) return;
    const block = newBlock(type, data);
    this.changeBlocks((blocks) => [...blocks, block]);
    this.editing.set(isTyped(type) ? block.id : '');
  }

  protected changeBlock(block: ContentBlock): void {
    this.changeBlocks((blocks) => blocks.map((other) => (other.id === block.id ? block : other)));
  }

  protected removeBlock({ id }: ContentBlock): void {
    this.changeBlocks((blocks) => blocks.filter((other) => other.id !== id));
  }

  protected reorderItems({ previousIndex, currentIndex }: CdkDragDrop<unknown>): void {
    if (previousIndex === currentIndex) return;
    this.changeBlocks((blocks) => {
      const moved = [...blocks];
      moveItemInArray(moved, previousIndex, currentIndex);
      return moved;
    });
  }

  protected async uploadHeaderImage(): Promise<void> {
    const isNews = this.isNews();
    const chosen = await this.modals.open(
      siteImageLibrary,
      {
        imageBlockData: undefined,
        ...{ singleImage: true, heading: 'website.images.header', allowVideo: isNews, saveButton: 'Done' },
        ...{ purpose: isNews ? 'articleHeader' : 'cover', tags: this.imageTags() },
      },
      { id: 'image-upload', cssClass: 'modal-fullscreen-center', backdropDismiss: false },
    );
    const [image] = chosen ?? [];
    if (!image) return;
    this.changeLayout({ videoFileName: image.tags[0] === 'video' ? image.fileName : '' });
    this.change({ bannerImageUrl: image.imgUrl });
  }

  protected async editAuthor(): Promise<void> {
    const members = await firstKnown(this.book.viewAddressBook);
    const chosen = await this.modals.open(selectContact, { members, title: 'Author' });
    if (!chosen) return;
    const authorId = chosen === 'none' ? '' : chosen.userAccountId;
    this.changeLayout({ authorId });
    this.change({ authorId });
    this.changeData({ authorId });
  }

  /** Saves, lets go of the page, and publishes what is live. */
  protected readonly saveClearLock = new Task(async () => {
    const page = this.page();
    if (!page) return this.close(false);
    const isPublic = this.visibleTo(page) === 'public';
    const goesLive = this.isNews() && !!page.data.isDraft && (await this.asksToGoLive());
    if (goesLive) this.changeData({ isDraft: false });
    const changed = this.saver.pending() || this.hadChange;
    const saved = await this.loader
      .withLoader(() => this.store(true))
      .catch((error: unknown) => {
        console.warn('The page was not saved', error);
        return undefined;
      });
    if (saved === undefined) {
      if (goesLive) this.changeData({ isDraft: true });
      const leaves = await this.alerts.confirm(
        'website.editor.notSaved',
        'website.unsaved.more',
        'website.unsaved.leave',
      );
      if (!leaves) return undefined;
    }
    this.isOver = true;
    await this.close(changed && !!saved);
    if (saved && goesLive && isPublic) await this.publishing.publishRelative(saved);
    return undefined;
  });

  private async open(given: SitePage): Promise<boolean> {
    const isArticle = ['News article', 'News'].includes(given.template);
    let page = given;
    const { srcUrl, createdTimestamp } = given.data;
    if (!srcUrl || (isArticle && !createdTimestamp)) {
      const data = {
        // A new article is news, and nobody sees it before it is live.
        ...(isArticle && !srcUrl && { tags: [fixedTag('News'), fixedTag('Article')], isDraft: true }),
        ...given.data,
        srcUrl: srcUrl ?? layoutName(given.url),
        createdTimestamp: createdTimestamp ?? Date.now(),
      };
      const stored = await this.sitePages.savePage({ ...given, data });
      if (!stored) return false;
      page = stored;
    }
    const layout = await this.sitePages.loadNLockTemplate(page.data.srcUrl ?? '', page);
    if (!layout) return false;
    const first: SubPage = { id: crypto.randomUUID(), menuText: '', blocks: [] };
    this.layout.set({ ...layout, subPages: layout.subPages.length ? layout.subPages : [first] });
    this.page.set(page);
    return true;
  }

  private async asksToGoLive(): Promise<boolean> {
    const alert = await this.alerts.create({
      header: 'website.editor.article',
      message: 'website.editor.live',
      cssClass: 'confirmation-popup',
      backdropDismiss: false,
      buttons: [
        { text: 'website.editor.keepDraft', role: 'outline' },
        { text: 'website.editor.makeLive', role: 'go' },
      ],
    });
    await alert.present();
    return (await alert.onDidDismiss()).role === 'go';
  }

  private async save(): Promise<boolean> {
    if (this.isOver) return true;
    // Done saves the same, and lets go of the page.
    if (this.saveClearLock.running()) return false;
    try {
      const saved = await this.store(false);
      if (saved) {
        this.hadChange = true;
        return true;
      }
      // Somebody else writes it now, which the person was told.
      this.isOver = true;
      await this.close();
      return true;
    } catch (error) {
      console.warn('The page was not saved', error);
      void this.toasts.presentToast('website.notSaved');
      return false;
    }
  }

  /** False when somebody else holds the page now. */
  private store(clearLock: boolean): Promise<SitePage | false> {
    return this.turns.run(async () => {
      const [page, templateData] = [this.page(), this.layout()];
      if (!page || !templateData || this.isOver) return false;
      const sent = { ...page, data: { ...page.data, templateData } };
      const saved = await this.sitePages.savePageNLayout(sent, clearLock);
      // What was typed meanwhile stays.
      if (saved) this.page.update((now) => now && { ...now, sitesPageId: saved.sitesPageId });
      return saved;
    });
  }

  private changeLayout(changes: Partial<PageLayout>): void {
    this.layout.update((layout) => layout && { ...layout, ...changes });
    this.saver.later();
  }

  private changeSelected(change: (subPage: SubPage) => SubPage): void {
    const id = this.selected()?.id;
    this.changeLayout({ subPages: this.subPages().map((one) => (one.id === id ? change(one) : one)) });
  }

  private changeBlocks(change: (blocks: ContentBlock[]) => ContentBlock[]): void {
    this.changeSelected((subPage) => ({ ...subPage, blocks: change(subPage.blocks) }));
  }
}
