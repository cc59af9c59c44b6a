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

const INVITED = 'invited';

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

  protected readonly invited = INVITED;
  protected readonly inviteRole = computed(() => roleFromInvitation(this.eventUser(), this.defaultManager()));
  protected readonly options = computed(() =>
    roleOptions.map((option) => ({ ...option, readableName: this.eventUtils.eventRoleName(option.name) })),
  );
  private readonly before = computed(() => roleOfUserType(this.eventUser().userType));
  protected readonly chosen = linkedSignal(() => this.before()?.name ?? INVITED);
  /** Whether the person manages the event, if the chosen role allows both. */
  protected readonly manages = linkedSignal(() => this.before()?.manager ?? false);
  protected readonly changes = signal(false);

  protected choose(name: string): void {
    if (name === this.chosen()) return;
    this.chosen.set(name);
    this.manages.set(!!roleOptions.find((option) => option.name === name)?.manager);
    this.changes.set(true);
  }

  protected toggleManager(): void {
    this.manages.update((manages) => !manages);
    this.changes.set(true);
  }

  protected explainRole(event: Event): void {
    const { isAdmin, isCreator, teamManager } = this.managerReason();
    const reason = isAdmin
      ? 'admin'
      : isCreator
        ? 'creator'
        : this.isManager() && teamManager
          ? 'team'
          : this.isManager()
            ? this.defaultManager()
              ? 'fixtures'
              : 'role'
            : teamManager
              ? 'limited'
              : 'none';
    void this.moreInfo.moreInfo(event, {
      heading: this.language.text('events.role.access'),
      message: this.language.text(`events.role.because.${reason}`),
    });
  }

  protected async save(): Promise<void> {
    const option = roleOptions.find(({ name }) => name === this.chosen());
    await this.close(
      option
        ? { userType: userTypeFor(option, this.manages()), player: option.player }
        : { userType: 'clearEventRole', player: this.inviteRole().player },
    );
  }
}
