import { computed, Service, signal } from '@angular/core';
import { toAnchorText } from '@app/shared/data/texts';
import type { ContentBlock, PageLayout, SitePage, SitePageData, SubPage } from '@common/wire/website';
import { Subject } from 'rxjs';
import { createBlock, isEditedInPlace } from './blocks';
import { withItemMoved } from './with-item-moved';

/** The minimum length of a page's name to use it as a tag for pictures. Shorter names are too general. */
const MIN_TAG_LENGTH = 5;

/** The content of the page that is open in the page editor. `PageDraft` loads and saves it. */
@Service({ autoProvided: false })
export class PageContent {
  readonly page = signal<SitePage | undefined>(undefined);
  readonly layout = signal<PageLayout | undefined>(undefined);
  readonly editedBlockId = signal('');
  private readonly selectedSubPageId = signal('');

  readonly isNews = computed(() => this.layout()?.layout === 'News');
  readonly subPages = computed(() => this.layout()?.subPages ?? []);
  readonly selectedSubPage = computed(
    () => this.subPages().find(({ id }) => id === this.selectedSubPageId()) ?? this.subPages()[0],
  );
  readonly blocks = computed(() => this.selectedSubPage()?.blocks ?? []);
  /** The anchors of the headings, for links within the page. */
  readonly headingIds = computed(() =>
    this.subPages().flatMap(({ blocks }) =>
      blocks.flatMap((block) => (block.type === 'HEADER' ? toAnchorText(block.blockData) : [])),
    ),
  );
  /** The tags for the page's pictures, so that people can find the pictures in the library later. */
  readonly imageTags = computed(() => {
    const name = this.page()?.pageName ?? '';
    const isUsableAsTag = name.length >= MIN_TAG_LENGTH && !name.includes(' ');
    return isUsableAsTag ? [name] : [];
  });
  private readonly initialBlock = createBlock('TEXT');
  /** Emits when the person has changed something that has to be saved. */
  readonly changes = new Subject<void>();

  /** Shows a page that was just loaded. If the person can edit an empty page, it gets an empty block. */
  show(page: SitePage, layout: PageLayout, canEdit: boolean): void {
    const [firstSubPage = createSubPage(), ...otherSubPages] = layout.subPages;
    // Start with an empty block. It isn't saved while it stays empty.
    const needsInitialBlock = canEdit && !firstSubPage.blocks.length;
    const shownSubPage = needsInitialBlock ? { ...firstSubPage, blocks: [this.initialBlock] } : firstSubPage;
    // If the person was already reading the page, keep the selected sub-page.
    if (!this.selectedSubPageId()) {
      this.selectedSubPageId.set(shownSubPage.id);
    }
    this.layout.set({ ...layout, subPages: [shownSubPage, ...otherSubPages] });
    this.page.set(page);
    // Place the cursor in the empty block. In articles, people write the title first.
    if (needsInitialBlock && layout.layout === 'Information') {
      this.editedBlockId.set(this.initialBlock.id);
    }
  }

  changePage(changes: Partial<SitePage>): void {
    this.page.update((page) => page && { ...page, ...changes });
    this.changes.next();
  }

  changeData(changes: Partial<SitePageData>): void {
    const page = this.page();
    if (page) {
      this.changePage({ data: { ...page.data, ...changes } });
    }
  }

  changeLayout(changes: Partial<PageLayout>): void {
    this.layout.update((layout) => layout && { ...layout, ...changes });
    this.changes.next();
  }

  selectSubPage(id: string): void {
    this.editedBlockId.set('');
    this.selectedSubPageId.set(id);
  }

  addSubPage(menuText: string): SubPage {
    const subPage = { ...createSubPage(), menuText };
    this.changeLayout({ subPages: [...this.subPages(), subPage] });
    this.selectSubPage(subPage.id);
    return subPage;
  }

  renameSubPage(id: string, menuText: string): void {
    const subPages = this.subPages().map((subPage) =>
      subPage.id === id ? { ...subPage, menuText } : subPage,
    );
    this.changeLayout({ subPages });
  }

  removeSubPage(id: string): void {
    const remainingSubPages = this.subPages().filter((subPage) => subPage.id !== id);
    // A page always has at least one sub-page.
    this.changeLayout({ subPages: remainingSubPages.length ? remainingSubPages : [createSubPage()] });
  }

  moveSubPage(from: number, to: number): void {
    this.changeLayout({ subPages: withItemMoved(this.subPages(), from, to) });
  }

  /** Inserts a block at a position, or at the end. */
  addBlock(block: ContentBlock, position = this.blocks().length): void {
    this.changeBlocks((blocks) => [...blocks.slice(0, position), block, ...blocks.slice(position)]);
  }

  changeBlock(block: ContentBlock): void {
    this.changeBlocks((blocks) => blocks.map((other) => (other.id === block.id ? block : other)));
  }

  removeBlock({ id }: ContentBlock): void {
    this.changeBlocks((blocks) => blocks.filter((other) => other.id !== id));
  }

  moveBlock(from: number, to: number): void {
    const isValidPosition = to >= 0 && to < this.blocks().length;
    if (from !== to && isValidPosition) {
      this.changeBlocks((blocks) => withItemMoved(blocks, from, to));
    }
  }

  /** Changes the blocks of the selected sub-page. */
  private changeBlocks(change: (blocks: ContentBlock[]) => ContentBlock[]): void {
    const selectedId = this.selectedSubPage()?.id;
    const subPages = this.subPages().map((subPage) =>
      subPage.id === selectedId ? { ...subPage, blocks: change(subPage.blocks) } : subPage,
    );
    this.changeLayout({ subPages });
  }

  /**
   * Prepares the text for saving: leaves out the initial block if it is still empty, and marks the selected sub-page
   * and the block that is being edited.
   */
  toSavedLayout(layout: PageLayout): PageLayout {
    const subPages = layout.subPages.map((subPage) => {
      const isSelected = subPage.id === this.selectedSubPage()?.id;
      const blocks = subPage.blocks
        .filter(({ id, blockData }) => id !== this.initialBlock.id || blockData)
        .map((block) => this.markEditedBlock(block));
      return { ...subPage, isSelected, blocks };
    });
    return { ...layout, subPages };
  }

  private markEditedBlock(block: ContentBlock): ContentBlock {
    if (!isEditedInPlace(block.type)) return block;
    return { ...block, isBlockEdit: block.id === this.editedBlockId() };
  }
}

const createSubPage = (): SubPage => ({ id: crypto.randomUUID(), menuText: '', blocks: [] });
