import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, input, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { fullName } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import type { MatchRow } from '../data/member-matching';

/** Chooses the member who belongs to a name from an imported list. */
@Component({
  selector: 'app-match-member-picker',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    TranslatePipe,
    UserImageComponent,
  ],
  template: `
    <app-modal-head [title]="'memberMatching.pick' | translate: { count: foundMembers().length }" />
    <ion-content [scrollY]="false">
      <div class="page">
        <p>{{ 'memberMatching.whoIs' | translate: { name: matched().name } }}</p>
        <ion-searchbar
          [placeholder]="'Search' | translate"
          (ionInput)="searchText.set($event.detail.value ?? '')"
        />
        <cdk-virtual-scroll-viewport class="card list" itemSize="56">
          <button *cdkVirtualFor="let member of foundMembers()" type="button" (click)="close(member)">
            <app-user-image size="small" [contact]="member" />
            <span class="clip">
              {{ member.firstName }} {{ member.lastName }}
              <small class="soft clip">{{ teams()(member) }}</small>
            </span>
          </button>
        </cdk-virtual-scroll-viewport>
      </div>
    </ion-content>
  `,
  styles: `
    .page {
      display: flex;
      flex-direction: column;
      gap: var(--space-2);
      block-size: 100%;
    }
    cdk-virtual-scroll-viewport {
      flex: 1;
    }
    button {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      inline-size: 100%;
      block-size: 56px;
      padding-inline: var(--space-4);
      text-align: start;
    }
    small {
      display: block;
      font: var(--text-note);
    }
  `,
})
export class MatchMemberPickerComponent extends ModalScreen<Contact> {
  readonly matched = input.required<MatchRow>();
  readonly listMembers = input.required<Contact[]>();
  readonly teams = input.required<(member: Contact) => string>();

  protected readonly searchText = signal('');
  protected readonly foundMembers = computed(() => {
    const searchText = normaliseForSearch(this.searchText().trim());
    const formatTeams = this.teams();
    return this.listMembers().filter((member) => {
      const memberTexts = [fullName(member), formatTeams(member)];
      return memberTexts.some((text) => normaliseForSearch(text).includes(searchText));
    });
  });
}
