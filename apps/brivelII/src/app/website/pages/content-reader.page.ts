/*
 * Shows articles side by side in a horizontally scrolling element, each taking up one width of it.
 * The scroll position leads: `scrollToArticle()` only moves the element, and
 * `updateCurrentIndex()` derives the index from where it stands. Edited pages are replaced in a
 * local list, so the caller's array stays unchanged.
 */
import {
  Component,
  computed,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  resource,
  viewChild,
} from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import type { ViewDidEnter } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { ArticleActionsComponent } from '../components/article-actions.component';
import { DIYContentReaderComponent } from '../components/diy-content-reader.component';
import { ContentReaderService, type ReaderItem } from '../data/content-reader.service';

/** Shows articles that the reader can swipe through. Only the current article and its neighbours are rendered. */
@Component({
  selector: 'app-content-reader-modal',
  imports: [ionic, ModalHeadComponent, ArticleActionsComponent, DIYContentReaderComponent, TranslatePipe],
  templateUrl: './content-reader.page.html',
  styleUrl: './content-reader.page.css',
})
export class ContentReaderModalComponent extends ModalScreen<void> implements ViewDidEnter {
  readonly content = input.required<ReaderItem[]>();
  readonly initialIndex = input(0);
  readonly currentClub = input.required<ClubRecord>();

  private readonly reader = inject(ContentReaderService);
  /**
   * Loads again if the club changes. Until the settings arrive, the value is an empty object.
   */
  protected readonly siteSettings = resource({
    params: this.currentClub,
    loader: ({ params: club }) => this.reader.getSettings(club),
    defaultValue: {},
  }).value;
  private readonly slides = viewChild.required<ElementRef<HTMLElement>>('slides');
  protected readonly articles = linkedSignal(() => this.content());
  protected readonly currentIndex = linkedSignal(() => this.initialIndex());
  protected readonly lastIndex = computed(() => this.content().length - 1);

  ionViewDidEnter(): void {
    // Jumps without animation, so that opening a later article doesn't scroll past the earlier
    // ones.
    this.scrollToArticle(this.currentIndex(), 'instant');
  }

  protected replaceArticle(updatedPage: SitePage): void {
    this.articles.update((articles) =>
      articles.map((article) => {
        // If no article has this id, the contents stay the same.
        const isUpdated = article.content.sitesPageId === updatedPage.sitesPageId;
        return isUpdated ? { ...article, content: updatedPage } : article;
      }),
    );
  }

  protected scrollToArticle(index: number, behavior: ScrollBehavior = 'smooth'): void {
    const slides = this.slides().nativeElement;
    // With slides 400 pixels wide, index 2 scrolls to 800.
    slides.scrollTo({ left: index * slides.clientWidth, behavior });
  }

  protected updateCurrentIndex(): void {
    const { scrollLeft, clientWidth: slideWidth } = this.slides().nativeElement;
    // Without a width, the division would give NaN or Infinity as the index.
    if (slideWidth > 0) {
      // Rounds to the nearest slide: at a width of 400, a position of 590 gives 1 and 610 gives 2.
      this.currentIndex.set(Math.round(scrollLeft / slideWidth));
    }
  }
}
