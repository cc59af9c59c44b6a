/*
 * Draws one chip for each selected member, up to a limit, and the total below them. The selection
 * lives in `SquadsService`: the template reads it from there, and a click on a chip hands the
 * member back to `unselect`, so the chips change only when the service's list does. Nothing but
 * the introduction appears while the list is missing or empty.
 */
import { Component, inject } from '@angular/core';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { SquadsService } from '../data/squads.service';

/** The number of members that are shown. More would push the list of teams out of view. */
const MAX_SHOWN_MEMBERS = 30;

/** Shows the members who are selected in the table. */
@Component({
  selector: 'app-ticked-members',
  imports: [ionic, TranslatePipe, UserImageComponent],
  template: `
    <p class="soft">{{ 'squads.how' | translate }}</p>
    @if (squads.selectedUsers(); as members) {
      @if (members.length) {
        <p class="chips">
          @for (member of members.slice(0, maxShownMembers); track member.userAccountId) {
            <button
              type="button"
              class="chip"
              animate.enter="comes"
              animate.leave="goes"
              (click)="squads.unselect(member)"
            >
              <app-user-image [width]="24" [contact]="member" />
              {{ member.firstName }}
              <ion-icon
                name="close"
                [attr.aria-label]="'squads.unselect' | translate: { name: member.firstName }"
              />
            </button>
          }
        </p>
        <p>
          <b>{{ 'squads.selected' | translate: { count: members.length } }}</b>
        </p>
      }
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-3);
    }
    .chips {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
    }
    .chip {
      min-block-size: 36px;
    }
    .comes {
      animation: comes var(--move);
    }
    .goes {
      animation: comes var(--move) reverse;
    }
    @keyframes comes {
      from {
        opacity: 0;
      }
    }
  `,
})
export class TickedMembersComponent {
  protected readonly squads = inject(SquadsService);
  /**
   * Templates can read only members of the class, hence this copy of the constant. It limits the
   * chips but not the count: with 45 selected members, 30 chips appear and the text still says 45.
   */
  protected readonly maxShownMembers = MAX_SHOWN_MEMBERS;
}
