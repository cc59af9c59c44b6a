import { Component, computed, inject, input, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { incrementalList } from '@app/shared/incremental-list';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { isLive } from '@common/members';
import { isPublicPage } from '@common/site-pages';
import type { SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { isLinkable, type LinkTarget, nowhere, teamPages } from '../data/link-target';
import { SiteWriter } from '../data/site-writer';
import { WebPagesService } from '../data/web-pages.service';
import { createPage } from '../website.screens';

/** A longer list of pages gets a search field. */
const FEW = 5;

/** Lets the person choose the target of a link. */
@Component({
  selector: 'app-select-options',
  imports: [ionic, LoadingStateComponent, ModalHeadComponent, TranslatePipe],
  templateUrl: './link-options.page.html',
})
export class SelectOptionsComponent extends ModalScreen<LinkTarget> {
  private readonly modals = inject(ModalService);
  protected readonly webPages = inject(WebPagesService);

  readonly canBeSubMenu = input(false);
  readonly noTarget = input('');
  readonly hidesTeams = input(false);
  readonly hidesOutside = input(false);

  private readonly all = toSignal(this.webPages.getViewAllPages());
  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  protected readonly inTeams = signal(false);
  protected readonly searchTerm = signal('');
  protected readonly pages = computed(() => this.all()?.filter(isLinkable));
  protected readonly canSearch = computed(() => (this.pages()?.length ?? 0) > FEW);
  protected readonly filteredPages = computed(() => {
    const term = normaliseForSearch(this.searchTerm().trim());
    return this.pages()?.filter(({ pageName }) => normaliseForSearch(pageName).includes(term));
  });
  protected readonly list = incrementalList(this.filteredPages, this.searchTerm);
  protected readonly teams = computed(() =>
    (this.labels() ?? [])
      .filter(isLive)
      .map((label) => ({ label, pages: teamPages(label) }))
      .filter(({ pages }) => pages.length),
  );
  protected readonly outside: LinkTarget = { ...nowhere, externalDestination: true };
  protected readonly nowhere = nowhere;
  protected readonly holder: LinkTarget = { ...nowhere, holdsOthers: true };
  protected readonly mayEdit = inject(SiteWriter).mayEdit(this.webPages.currentClub);
  /** Links to other pages are hidden from visitors. */
  protected readonly isPublic = isPublicPage;

  protected async choose({ url }: SitePage): Promise<void> {
    await this.close({ ...nowhere, page: url });
  }

  protected async createPage(): Promise<void> {
    const { currentClub } = this.webPages;
    const look = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    const page = await this.modals.open(createPage, { currentClub }, look);
    if (page) {
      await this.choose(page);
    }
  }
}
