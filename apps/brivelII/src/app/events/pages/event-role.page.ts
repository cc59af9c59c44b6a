/*
 * Keeps a pending role for one person in an event and closes the modal with the resulting user
 * type and player value. The starting role comes from the person's user type, with the invitation
 * as the fallback. Choosing a role resets the manager switch to the default of that role, after
 * which the switch can be flipped separately. Saving combines both, or sends a clearing value when
 * no explicit role is chosen.
 */
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { EventCardComponent } from '@app/shared/components/event-card.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { EventFixture, EventUser } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventRightsService } from '../data/event-rights.service';
import { roleFromInvitation, roleOfUserType, roleOptions, userTypeFor } from '../data/event-roles';
import type { EventRole, ManagerAccess } from '../events.screens';

/**
 * Stands beside the names in roleOptions as the choice of no explicit role. It must not match one
 * of those names, because save() clears the role only when its lookup finds nothing.
 */
const ROLE_FROM_INVITATION = 'invited';

/** Lets the person choose the role of somebody in one event, and whether they manage it. */
@Component({
  selector: 'app-event-role',
  imports: [ionic, ModalHeadComponent, EventCardComponent, SafePipe, TranslatePipe, UserImageComponent],
  templateUrl: './event-role.page.html',
  styleUrl: './event-role.page.css',
})
export class EventRoleComponent extends ModalScreen<EventRole> {
  protected readonly eventRights = inject(EventRightsService);
  protected readonly roles = inject(RoleNamesService);
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);

  readonly event = input.required<EventFixture>();
  readonly eventUser = input.required<EventUser>();
  readonly isManager = input(false);
  readonly defaultManager = input(false);
  readonly managerReason = input<ManagerAccess['managerReason']>({});

  protected readonly invitedRole = ROLE_FROM_INVITATION;
  protected readonly inviteRole = computed(() => roleFromInvitation(this.eventUser(), this.defaultManager()));
  protected readonly options = computed(() =>
    roleOptions.map((option) => ({ ...option, readableName: this.eventUtils.eventRoleName(option.name) })),
  );
  private readonly initialRole = computed(() => roleOfUserType(this.eventUser().userType));
  /**
   * A user type that maps to no role starts as the invitation. When the initial role changes, this
   * resets and an unsaved choice is lost.
   */
  protected readonly chosenRole = linkedSignal(() => this.initialRole()?.name ?? ROLE_FROM_INVITATION);
  /** Whether the person manages the event. For some roles, this can be switched on and off. */
  protected readonly isEventManager = linkedSignal(() => this.initialRole()?.manager ?? false);
  /** Whether the person only manages this event, and therefore can't see the players' contact and medical details. */
  protected readonly lacksPlayerDetails = computed(() => {
    // With the switch on, {} gives true and { teamManager: true } gives false, because a team
    // manager has rights beyond this event.
    const { isAdmin, isCreator, teamManager } = this.managerReason();
    return this.isEventManager() && !isAdmin && !isCreator && !teamManager;
  });
  protected readonly changes = signal(false);

  protected chooseRole(name: string): void {
    // Choosing the current role again has to stop here, or it would undo a flipped manager switch
    // and count as a change.
    if (name === this.chosenRole()) return;

    const role = roleOptions.find((option) => option.name === name);
    this.chosenRole.set(name);
    this.isEventManager.set(!!role?.manager);
    this.changes.set(true);
  }

  protected toggleManager(): void {
    this.isEventManager.update((manages) => !manages);
    this.changes.set(true);
  }

  protected explainRole(event: Event): void {
    void this.moreInfo.moreInfo(event, {
      heading: this.language.text('events.role.access'),
      message: this.language.text(`events.role.because.${this.managerAccessReason()}`),
    });
  }

  /** Says why the person manages the event, or why not. */
  private managerAccessReason(): string {
    // The order decides which reason wins: an administrator who also created the event gets
    // 'admin'.
    const { isAdmin, isCreator, teamManager } = this.managerReason();
    if (isAdmin) return 'admin';
    if (isCreator) return 'creator';
    // This reads the input and not the switch, so the explanation ignores a change that isn't
    // saved yet.
    if (!this.isManager()) return teamManager ? 'limited' : 'none';
    if (teamManager) return 'team';
    return this.defaultManager() ? 'fixtures' : 'role';
  }

  protected async save(): Promise<void> {
    const role = roleOptions.find(({ name }) => name === this.chosenRole());
    if (role) {
      await this.close({ userType: userTypeFor(role, this.isEventManager()), player: role.player });
    } else {
      // Without an explicit role, the player value follows from the invitation again.
      await this.close({ userType: 'clearEventRole', player: this.inviteRole().player });
    }
  }
}
