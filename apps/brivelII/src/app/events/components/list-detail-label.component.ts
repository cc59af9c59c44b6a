/*
 * Works out which role, position and payment state of an invited person may be shown to the
 * current viewer. The answers depend on two flags, `isManager` and `selectedTeam`, so the same row
 * can show different details in the team sheet and in other lists. An undefined position or
 * payment state leaves its part out of the template.
 */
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

  protected readonly roleTexts = computed(() =>
    this.visibleRoles().map((role) => this.roles.translateRoles(role)),
  );

  private visibleRoles(): string[] {
    const { roleInTeam, userType, userTypeClean, roleInTeamClean } = this.listUser().eventUser;
    if (this.selectedTeam()) {
      // In the team sheet only the role in the team counts, and nobody falls through to the roles
      // below, not even for managers.
      return userType && roleInTeam ? [roleInTeam] : [];
    }
    // `??` skips only null and undefined, so an empty `userTypeClean` ends this chain and the rule
    // for everyone else decides.
    const roleForManagers = this.isManager() ? (userTypeClean ?? roleInTeamClean ?? roleInTeam) : undefined;
    if (roleForManagers) return [roleForManagers];

    const role = userType ? (userTypeClean ?? roleInTeam) : undefined;
    return role ? [role] : [];
  }
  protected readonly position = computed(() => {
    if (this.event().eventType !== 'Fixture') return undefined;

    // The fallback to an empty object keeps this working for people without a contact or a stored
    // position.
    const { shirtNo } = this.listUser().eventUser.contact?.address.position ?? {};
    const name = this.positionName();
    // Either value is enough: a shirt number is shown even if the viewer may not see the
    // position's name.
    return shirtNo || name ? { shirtNo, name } : undefined;
  });

  /** Only managers see the usual position of people who aren't selected yet. */
  private positionName(): string | undefined {
    const { eventUser, eventStatus } = this.listUser();
    // Both are needed. A manager therefore sees the usual position even of a selected person who
    // has no position for this event.
    const hasPositionInTeam = !!eventUser.position && eventStatus === 'selected';
    if (this.isManager() && !hasPositionInTeam) return eventUser.contact?.address.position?.position;

    const canSeePosition = this.isManager() || this.selectedTeam();
    return canSeePosition ? eventUser.position : '';
  }
  /** Whether the person has paid. Undefined if they weren't charged. */
  protected readonly paid = computed(() => {
    const { paid } = this.listUser().eventUser;
    // A `paid` of 0 gives false and shows the amount as owed, while undefined shows no chip. The
    // team sheet never shows one.
    return this.selectedTeam() || paid === undefined ? undefined : paid > 0;
  });
}
