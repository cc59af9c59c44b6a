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

/** How long the page waits for an answer, in milliseconds. A later answer is still applied. */
const PATIENCE = 3000;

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
  private readonly wss = inject(WebsocketService);
  private readonly loader = inject(LoaderService);
  private readonly toasts = inject(ToastService);

  readonly contact = input.required<Contact>();
  readonly theContactLabels = input.required<ContactLabel[]>();
  readonly clubRoles = input.required<ClubRole[]>();
  readonly currentUser = input.required<CurrentUser>();
  /** Notifies the member when they are added to a team. */
  readonly sendNotifications = input(true);
  /** The page is open beside a table of members, which has to be told about changes. */
  readonly adminView = input(false);
  /** False for cards that are out of view, which can't be changed. */
  readonly active = input(true);
  /** Hides the member's name and picture, because the page already shows them. */
  readonly headless = input(false);
  readonly openMember = output<Contact>();

  private readonly contacts = toSignal(this.addressBook.viewAddressBook);
  /** The latest version of the member from the address book. */
  protected readonly member = computed(() => {
    const given = this.contact();
    return (this.contacts() && this.addressBook.getContactSync(given.userAccountId, true)) ?? given;
  });
  protected readonly age = computed(() => this.contactUtils.calculatedAge(this.member().dob));
  protected readonly waiting = computed(() => this.member().address.waitingData);
  private readonly places = computed(() => this.member().addressLabels.filter(isLive));
  protected readonly rolesOn = computed(() => {
    const roles = new Map<number, ClubRole[]>();
    for (const { contactLabelId, clubRole } of this.places()) {
      roles.set(contactLabelId, [...(roles.get(contactLabelId) ?? []), clubRole]);
    }
    return roles;
  });
  /** True once the modal is visible. Before that, it can't be scrolled. */
  private readonly isShown = signal(false);
  private readonly settled = linkedSignal({ source: this.active, computation: () => false });

  protected readonly change = new Task(async (label: ContactLabel, work: () => Promise<unknown>) => {
    if (!this.active() || (await this.offlineCheck.checkNow()).offline) return;

    const { addressLabels } = this.currentUser();
    if (!this.labels.isContactLabelManager(addressLabels, [label.contactLabelId], this.currentUser())) {
      void this.toasts.presentToastWithOptions(
        'allocateUsers.notManagerSentence',
        'allocateUsers.permissonDenied',
      );
      return;
    }

    const check = this.wss.superConnectCheck('socketErrors.unavailablePleaseReconnect');
    if (!(await firstValueFrom(check))) return this.toasts.presentToast('allocateUsers.noConnection');
    try {
      await this.loader.withLoader(work, PATIENCE, { spinner: 'bubbles' });
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
      await this.toasts.presentToast('allocateUsers.noAnswer');
    }
  });

  constructor() {
    const sight = new IntersectionObserver((entries) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
      sight.disconnect();
      this.isShown.set(true);
    });
    sight.observe(this.host.nativeElement);
    inject(DestroyRef).onDestroy(() => sight.disconnect());
    effect(() => {
      if (!this.isShown() || !this.active() || this.settled() || !this.theContactLabels().length) return;
      this.settled.set(true);
      requestAnimationFrame(() => this.nowActive());
    });
  }

  /** Scrolls to the member's first team. */
  nowActive(): void {
    const first = this.host.nativeElement.querySelector('app-teams-role-item.on');
    first?.scrollIntoView({ block: 'center', behavior: 'smooth' });
  }

  protected addLabel(label: ContactLabel): void {
    const player = findPlayerRole(this.clubRoles());
    const { userAccountId } = this.member();
    void this.change.run(label, () =>
      this.roles.addLabel(
        userAccountId,
        label.contactLabelId,
        player?.clubRoleId ?? -1,
        {},
        this.sendNotifications(),
      ),
    );
  }

  protected updateLabel({ contactLabel, role }: { contactLabel: ContactLabel; role: ClubRole }): void {
    const { name, isManager, isPlayer } = role;
    const known = this.clubRoles().find((other) => other.clubRoleId > 0 && other.name === name);
    const described = known ? {} : { name, isManager, isPlayer };
    const { userAccountId } = this.member();
    void this.change.run(contactLabel, () =>
      this.roles.addLabel(userAccountId, contactLabel.contactLabelId, known?.clubRoleId ?? -1, described),
    );
  }

  protected readonly removeLabel = new Task(async ({ contactLabelId }: ContactLabel) => {
    if (!this.active() || (await this.offlineCheck.checkNow()).offline) return;
    await this.groups.removeMember(this.member(), contactLabelId);
  });
}
