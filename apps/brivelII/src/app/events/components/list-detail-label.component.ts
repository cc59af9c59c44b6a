import { booleanAttribute, Component, computed, inject, input } from '@angular/core';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import type { InviteeRow } from '../data/invitee-order';

/** The role of an invited person and other details, below their name. */
@Component({
  selector: 'app-list-detail-label',
  imports: [ionic, SafePipe, TranslatePipe],
  template: `
    @for (item of roleTexts(); track $index) {
      <span [innerHTML]="item | safe: 'html'"></span>
    }
    @if (position(); as position) {
      <span class="position">
        @if (position.shirtNo) {
          <ion-icon name="shirt-outline" size="small" />{{ position.shirtNo }}
        }
        {{ position.name }}
      </span>
    }
    @if (paid() !== undefined) {
      <span class="chip" [class.paid]="paid()" [class.due]="!paid()">
        <ion-icon name="card-outline" />{{ (paid() ? 'event.paid' : 'events.detail.owes') | translate }}
      </span>
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: 2px var(--space-2);
      font: var(--text-small);
      color: var(--ink-soft);
    }
    .position {
      display: flex;
      align-items: center;
      gap: 3px;
      color: var(--ink);
    }
  `,
})
export class ListDetailLabelComponent {
  private readonly roles = inject(RoleNamesService);

  readonly event = input.required<EventFixture>();
  readonly listUser = input.required<InviteeRow>();
  readonly isManager = input(false, { transform: booleanAttribute });
  /** Whether the row is part of the team sheet. */
  readonly selectedTeam = input(false, { transform: booleanAttribute });

  protected readonly roleTexts = computed(() => {
    const { roleInTeam, userType, userTypeClean, roleInTeamClean } = this.listUser().eventUser;
    if (this.selectedTeam()) return userType && roleInTeam ? [this.roles.translateRoles(roleInTeam)] : [];
    const role = this.isManager() ? (userTypeClean ?? roleInTeamClean ?? roleInTeam) : undefined;
    const part = userType && !role ? (userTypeClean ?? roleInTeam) : undefined;
    return [role, part].flatMap((text) => (text ? this.roles.translateRoles(text) : []));
  });
  protected readonly position = computed(() => {
    const { eventUser, eventStatus } = this.listUser();
    if (this.event().eventType !== 'Fixture') return undefined;

    const { shirtNo, position: usual } = eventUser.contact?.address.position ?? {};
    const isShown = this.isManager() || this.selectedTeam();
    const isUsual = this.isManager() && (!eventUser.position || eventStatus !== 'selected');
    const name = isUsual ? usual : isShown ? eventUser.position : '';
    return shirtNo || name ? { shirtNo, name } : undefined;
  });
  /** Whether the person has paid. Undefined if they weren't charged. */
  protected readonly paid = computed(() => {
    const { paid } = this.listUser().eventUser;
    return this.selectedTeam() || paid === undefined ? undefined : paid > 0;
  });
}
