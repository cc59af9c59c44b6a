import { Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { Loadable } from '@common/loadable';
import { isDeepEqual } from '@common/merge-changes';
import type { RedirectLink, SitePage } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { AdvanceSelectOptionComponent } from '../components/advance-select-option.component';
import { type LinkTarget, nowhere, targetName } from '../data/link-target';
import { RedirectsService } from '../data/redirects.service';
import { SiteSettingsService } from '../data/site-settings.service';
import { WebPagesService } from '../data/web-pages.service';
import { createPage } from '../website.screens';

/** Edits the redirects from old addresses of the club's website. */
@Component({
  selector: 'app-redirect-map',
  imports: [ionic, AdvanceSelectOptionComponent, LoadingStateComponent, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'website.redirects.title' | translate" />
    <ion-content>
      <p class="soft">{{ 'website.redirects.more' | translate }}</p>
      @if (edited(); as link) {
        <section class="card">
          <ion-input
            labelPlacement="stacked"
            [label]="'website.redirects.old' | translate"
            [value]="link.oldLink"
            (ionInput)="edited.set({ oldLink: ($event.detail.value ?? '').trim(), newLink: link.newLink })"
          />
          <app-advance-select-option
            [hidesOutside]="true"
            [target]="linkTarget()"
            (targetChange)="setLinkTarget($event)"
          />
          <div class="buttons">
            <ion-button size="small" [disabled]="!isLinkComplete() || save.running()" (click)="save.run()">{{
              'Save' | translate
            }}</ion-button>
            <ion-button fill="outline" size="small" (click)="closeForm()">{{
              'Cancel' | translate
            }}</ion-button>
            @if (originalLink()) {
              <ion-button fill="outline" size="small" color="danger" (click)="deleteLink()">{{
                'Delete' | translate
              }}</ion-button>
            }
          </div>
        </section>
      }
      @if (loadingState() === true) {
        @if (redirectRows().length) {
          <p class="soft columns">
            <span>{{ 'website.redirects.old' | translate }}</span>
            <span>{{ 'website.links.to' | translate }}</span>
          </p>
        }
        <ul class="card list">
          @for (row of redirectRows(); track $index) {
            <li>
              <span class="old">{{ row.oldLink }}</span>
              <ion-icon size="small" name="arrow-forward" />
              <span class="new">{{ pageNameOf(row.newLink) }}</span>
              @if (!edited()) {
                <ion-button
                  fill="clear"
                  [attr.aria-label]="'website.editNamed' | translate: { name: row.oldLink }"
                  (click)="editLink(row)"
                >
                  <ion-icon slot="icon-only" name="create-outline" />
                </ion-button>
              }
            </li>
          } @empty {
            <li>{{ 'website.redirects.none' | translate }}</li>
          }
        </ul>
        @if (!edited()) {
          <ion-button fill="outline" (click)="addLink()">
            <ion-icon slot="start" name="add-outline" />{{ 'website.redirects.add' | translate }}
          </ion-button>
        }
      } @else {
        <app-loading-state [value]="loadingState()" (retry)="reloadMissing()" />
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="save.running()" (click)="saveAndClose()">{{
          'Done' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    li {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      min-block-size: 52px;
      padding-inline: var(--space-4) 0;
      overflow-wrap: anywhere;
    }
    .old,
    .new {
      flex: 1;
    }
    .columns {
      display: grid;
      grid-template-columns: 1fr 1fr;
      padding-inline: var(--space-4);
    }
    .buttons {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
    }
  `,
})
export class RedirectMapComponent extends ModalScreen<void> {
  private readonly modals = inject(ModalService);
  private readonly redirects = inject(RedirectsService);
  private readonly settings = inject(SiteSettingsService);
  private readonly webPages = inject(WebPagesService);

  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  private readonly language = inject(LanguageService);
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });
  private readonly pages = toSignal(this.webPages.getViewAllPages());
  private readonly links = toSignal(this.redirects.getViewRedirectLinks());
  /**
   * All redirects: those from the website's settings, and those of pages that had another address on the club's
   * previous website.
   */
  protected readonly redirectRows = computed((): (RedirectLink & { pageObj?: SitePage })[] => [
    ...(this.pages() ?? []).flatMap((page) =>
      page.currentSiteUrl ? [{ oldLink: page.currentSiteUrl, newLink: page.url, pageObj: page }] : [],
    ),
    ...(this.links() ?? []),
  ]);
  /** True when the pages and the website's settings are loaded, and false if this has failed. */
  protected readonly loadingState = computed((): Loadable<true> => {
    const unknown = this.missingSources();
    if (!unknown.length) return true;
    return unknown.some((part) => part.missing() === false) ? false : undefined;
  });
  private readonly missingSources = computed(() => [
    ...(this.pages() ? [] : [this.webPages]),
    ...(this.links() ? [] : [this.settings]),
  ]);
  protected readonly edited = signal<RedirectLink | undefined>(undefined);
  protected readonly originalLink = signal<RedirectLink | undefined>(undefined);
  protected readonly linkTarget = signal<LinkTarget>(nowhere);
  protected readonly isLinkComplete = computed(() => {
    const link = this.edited();
    return !!link?.oldLink && !!link.newLink;
  });

  protected reloadMissing(): void {
    for (const part of this.missingSources()) {
      part.again();
    }
  }

  protected pageNameOf(page: string): string {
    return targetName({ ...nowhere, page }, this.pages() ?? [], this.labels() ?? [], (part) =>
      this.language.text(`website.links.${part}`),
    );
  }

  protected addLink(): void {
    this.openForm({ oldLink: '', newLink: '' });
  }

  protected async editLink({ pageObj, ...link }: RedirectLink & { pageObj?: SitePage }): Promise<void> {
    if (!pageObj) return this.openForm(link, link);
    const inputs = { pageData: pageObj, noContent: true, currentClub: this.club() };
    const look = { id: 'create-page', cssClass: 'modal-fullscreen-center' };
    await this.modals.open(createPage, inputs, look);
  }

  protected setLinkTarget(target: LinkTarget): void {
    this.linkTarget.set(target);
    this.edited.update((link) => link && { ...link, newLink: target.page });
  }

  protected readonly save = new Task(async () => {
    const link = this.edited();
    if (link && (await this.redirects.save(link, this.originalLink()))) {
      this.closeForm();
    }
  });

  /**
   * Closes the list. A redirect that is still being edited is saved first. If it is incomplete, the app asks whether to
   * discard it.
   */
  protected async saveAndClose(): Promise<void> {
    const [link, before] = [this.edited(), this.originalLink() ?? { oldLink: '', newLink: '' }];
    if (!link || isDeepEqual(link, before)) return this.close();
    if (!this.isLinkComplete()) return this.goBackOrClose();
    await this.save.run();
    if (!this.edited()) {
      await this.close();
    }
  }

  protected async deleteLink(): Promise<void> {
    const link = this.originalLink();
    if (link && (await this.redirects.delete(link))) {
      this.closeForm();
    }
  }

  protected closeForm(): void {
    this.edited.set(undefined);
  }

  private openForm(link: RedirectLink, before?: RedirectLink): void {
    this.originalLink.set(before);
    this.linkTarget.set({ ...nowhere, page: link.newLink });
    this.edited.set(link);
  }
}
