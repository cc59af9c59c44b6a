/*
 * Shows a member's clubs directly from the given contact, while their actions are requested by
 * account id. The template waits for `loadedActions` before it shows the refresh chip and the list
 * of actions, but the clubs appear at once. Tapping a club passes its code to `AdminService`.
 */
import { Component, computed, inject, input, resource } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubCrestComponent } from '@app/shared/components/club-crest.component';
import { AdminService } from '@app/shared/data/admin.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ionic } from '@app/shared/ionic';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/** For support staff: shows a member's clubs, and what they have done in the app. */
@Component({
  selector: 'app-member-support',
  imports: [ionic, ClubCrestComponent, DateTimePipe, TranslatePipe],
  template: `
    @if (contact().dravoVouchers?.length) {
      <h2 class="head">{{ 'memberSupport.clubs' | translate }}</h2>
      <ion-list>
        @for (club of contact().dravoVouchers; track club.club) {
          <ion-item button [detail]="false" (click)="admin.setVoucherCode(club.club, true)">
            <app-club-crest slot="start" aria-hidden="true" [club]="{ title: club.title ?? club.club }" />
            <ion-label class="clip">
              <h3 class="clip">{{ club.title }}</h3>
              <p>{{ club.club }}</p>
            </ion-label>
          </ion-item>
        }
      </ion-list>
    }
    @if (loadedActions(); as actions) {
      <span class="chip" [class.paid]="lastRefresh()">
        Side bar refresh -
        {{
          lastRefresh()
            ? (lastRefresh()!.latestDate | dateTime: 'toRelative')
            : ('memberSupport.never' | translate)
        }}
      </span>
      @if (actions.length) {
        <h2 class="head">{{ 'memberSupport.actions' | translate }}</h2>
        <ul class="card">
          @for (action of actions; track action.name) {
            <li>
              <span class="clip">{{ action.name }}</span>
              <time class="soft">{{ action.latestDate | dateTime: 'toRelative' }}</time>
            </li>
          }
        </ul>
      }
    }
  `,
  styles: `
    :host {
      display: grid;
      justify-items: start;
      gap: var(--space-3);
    }
    ion-list,
    ul {
      justify-self: stretch;
    }
    li {
      display: flex;
      justify-content: space-between;
      gap: var(--space-3);
      padding-block: var(--space-1);
      font: var(--text-small);
    }
    time {
      flex: none;
    }
  `,
})
export class MemberSupportComponent {
  private readonly userActions = inject(UserActionService);
  /** Opens a club in the support's administration. */
  protected readonly admin = inject(AdminService);

  /**
   * A required input can't be read before it is set. The resource and the computed values read it
   * lazily, so none of them touches it during construction.
   */
  readonly contact = input.required<Contact>();

  /**
   * Loads again when the account id changes. The old value is dropped at that point, so one
   * member's actions don't appear under the next member while loading.
   */
  private readonly actionsRequest = resource({
    params: () => this.contact().userAccountId,
    loader: ({ params: userAccountId }) => this.userActions.actionsOf(userAccountId),
  });
  /**
   * Undefined while loading and after a failed request, which hides the chip and the list. An
   * empty array still counts as loaded, so a member without actions gets the chip with the text
   * for "never", but no list.
   */
  protected readonly loadedActions = computed(() =>
    this.actionsRequest.hasValue() ? this.actionsRequest.value() : undefined,
  );
  /**
   * Undefined has two meanings here: nothing is loaded yet, or the member has no such action. The
   * template reads it only inside the `loadedActions` block, where just the second remains. The
   * entry isn't taken out of the actions, so it also appears in the list below the chip.
   */
  protected readonly lastRefresh = computed(() =>
    this.loadedActions()?.find(({ name }) => name === 'BrivelRefreshed'),
  );
}
