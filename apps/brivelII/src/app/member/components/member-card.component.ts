import {
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService, findPlayerRole } from '@app/contacts/data/club-roles.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { GroupMembersService } from '@app/contacts/data/group-members.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { isLive } from '@common/members';
import type { ClubRole, Contact, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { TeamRoleItemComponent } from './team-role-item.component';

/** After this time, the card no longer waits for the server's reply. A later reply is still applied. */
const RESPONSE_TIMEOUT_MS = 3000;

/** The server's id for a role that the club doesn't have yet. */
const NO_ROLE_ID = -1;

/** A member with their roles on all teams and groups, which can be changed here. */
@Component({
  selector: 'app-member-card',
  imports: [ionic, TeamRoleItemComponent, TranslatePipe, UserImageComponent],
  templateUrl: './member-card.component.html',
  styleUrl: './member-card.component.css',
})
export class MemberCardComponent {
  private readonly host = inject<ElementRef<HTMLElement>>(ElementRef);
  private readonly addressBook = inject(AddressBookService);
  private readonly groups = inject(GroupMembersService);
  private readonly labels = inject(ContactLabelService);
  private readonly roles = inject(ClubRolesService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly socket = inject(WebsocketService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);

  readonly contact = input.required<Contact>();
  readonly theContactLabels = input.required<ContactLabel[]>();
  readonly clubRoles = input.required<ClubRole[]>();
  readonly currentUser = input.required<CurrentUser>();
  /** Notifies the member when they are added to a team. */
  readonly sendNotifications = input(true);
  /** True if the page was opened by an administrator, beside a table of members. */
  readonly adminView = input(false);
  /** False for cards that are out of view, which can't be changed. */
  readonly active = input(true);
  /** Hides the member's name and picture, because the page already shows them. */
  readonly hidesMember = input(false);
  readonly openMember = output<Contact>();

  private readonly allContacts = toSignal(this.addressBook.viewAddressBook);
  /** The latest version of the member from the address book. */
  protected readonly member = computed(() => {
    const contact = this.contact();
    if (!this.allContacts()) return contact;

    return this.addressBook.getLoadedContact(contact.userAccountId) ?? contact;
  });
  protected readonly age = computed(() => this.contactUtils.calculatedAge(this.member().dob));
  protected readonly waitingData = computed(() => this.member().address.waitingData);
  private readonly currentAddressLabels = computed(() => this.member().addressLabels.filter(isLive));
  /** The member's roles on each team or group, by `contactLabelId`. */
  protected readonly rolesByLabelId = computed(() => {
    const rolesByLabelId = new Map<number, ClubRole[]>();
    for (const { contactLabelId, clubRole } of this.currentAddressLabels()) {
      const previousRoles = rolesByLabelId.get(contactLabelId) ?? [];
      rolesByLabelId.set(contactLabelId, [...previousRoles, clubRole]);
    }
    return rolesByLabelId;
  });
  /** True once the card is visible. Before that, it can't be scrolled. */
  private readonly isVisible = signal(false);
  private readonly hasScrolledToTeam = linkedSignal({ source: this.active, computation: () => false });

  /** Sends a change of the member's role on a team, if the reader may make it and the server can be reached. */
  protected readonly changeRole = new Task(async (team: ContactLabel, sendChange: () => Promise<unknown>) => {
    const canChange = await this.canChangeNow();
    if (!canChange) return;

    const reader = this.currentUser();
    const isManager = this.labels.isContactLabelManager(reader.addressLabels, [team.contactLabelId], reader);
    if (!isManager) {
      void this.toasts.presentToastWithOptions(
        'allocateUsers.notManagerSentence',
        'allocateUsers.permissonDenied',
      );
      return;
    }

    const connectionCheck = this.socket.superConnectCheck('socketErrors.unavailablePleaseReconnect');
    const isConnected = await firstValueFrom(connectionCheck);
    if (!isConnected) return this.toasts.presentToast('allocateUsers.noConnection');

    try {
      await this.loader.withLoader(sendChange, RESPONSE_TIMEOUT_MS, { spinner: 'bubbles' });
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
      await this.toasts.presentToast('allocateUsers.noAnswer');
    }
  });

  constructor() {
    this.watchVisibility();
    effect(() => {
      const canScroll = this.isVisible() && this.active() && this.theContactLabels().length > 0;
      if (!canScroll || this.hasScrolledToTeam()) return;

      this.hasScrolledToTeam.set(true);
      requestAnimationFrame(() => this.nowActive());
    });
  }

  /** Sets `isVisible` as soon as the card appears on the screen. */
  private watchVisibility(): void {
    const observer = new IntersectionObserver((entries) => {
      const isOnScreen = entries.some(({ isIntersecting }) => isIntersecting);
      if (!isOnScreen) return;

      observer.disconnect();
      this.isVisible.set(true);
    });
    observer.observe(this.host.nativeElement);
    inject(DestroyRef).onDestroy(() => observer.disconnect());
  }

  /** Scrolls to the member's first team. */
  nowActive(): void {
    const firstTeam = this.host.nativeElement.querySelector('app-teams-role-item.on');
    firstTeam?.scrollIntoView({ block: 'center', behavior: 'smooth' });
  }

  /** Puts the member on a team, as a player. */
  protected addLabel(team: ContactLabel): void {
    const { userAccountId } = this.member();
    const playerRole = findPlayerRole(this.clubRoles());
    const roleId = playerRole?.clubRoleId ?? NO_ROLE_ID;
    void this.changeRole.run(team, () =>
      this.roles.addLabel(userAccountId, team.contactLabelId, roleId, {}, this.sendNotifications()),
    );
  }

  /** Gives the member another role on a team. If the club doesn't have this role yet, the server creates it. */
  protected updateLabel({ contactLabel, role }: { contactLabel: ContactLabel; role: ClubRole }): void {
    const { userAccountId } = this.member();
    const { contactLabelId } = contactLabel;
    const { name, isManager, isPlayer } = role;
    const existingRole = this.clubRoles().find(
      (clubRole) => clubRole.clubRoleId > 0 && clubRole.name === name,
    );
    const roleId = existingRole?.clubRoleId ?? NO_ROLE_ID;
    const newRole = existingRole ? {} : { name, isManager, isPlayer };
    void this.changeRole.run(contactLabel, () =>
      this.roles.addLabel(userAccountId, contactLabelId, roleId, newRole),
    );
  }

  protected readonly removeLabel = new Task(async ({ contactLabelId }: ContactLabel) => {
    const canChange = await this.canChangeNow();
    if (canChange) {
      await this.groups.removeMember(this.member(), contactLabelId);
    }
  });

  private async canChangeNow(): Promise<boolean> {
    if (!this.active()) return false;

    const { offline } = await this.offlineCheck.checkNow();
    return !offline;
  }
}
