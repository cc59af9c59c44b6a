/*
 * Lets an administrator choose two teams, tick members of the first and move them to the second.
 * The lists are computed from membersWithChanges, a local copy of the members that each successful
 * server call updates, so people change sides without a reload. doMove takes the ticked members
 * through moveMember, which adds before it removes, and leaves the ticks of those who remain.
 * Closing the modal returns a count of changes for the caller.
 */
import { CdkFixedSizeVirtualScroll, CdkVirtualForOf, CdkVirtualScrollViewport } from '@angular/cdk/scrolling';
import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ProgressService } from '@app/shared/data/progress.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { fullName, isLive, isWaiting } from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { TeamMigrationContactComponent } from '../components/team-migration-contact.component';

type Side = 'team1' | 'team2';

/** Moves members from one team to another. Parents aren't listed, because the server moves them with their children. */
@Component({
  selector: 'app-team-migration',
  imports: [
    ionic,
    ModalHeadComponent,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollViewport,
    ContactLabelIconComponent,
    TeamMigrationContactComponent,
    TranslatePipe,
  ],
  templateUrl: './team-migration.page.html',
  styleUrl: './team-migration.page.css',
})
export class TeamMigrationComponent extends ModalScreen<{ changes: number }> {
  private readonly account = inject(UserAccountService);
  private readonly language = inject(LanguageService);
  private readonly roles = inject(ClubRolesService);
  private readonly teamChooser = inject(ChooseTeamService);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);

  readonly members = input.required<readonly Contact[]>();
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input.required<readonly ContactLabel[]>();

  protected readonly sides: Side[] = ['team1', 'team2'];
  protected readonly itemHeight = 60;
  /**
   * Rows are recognised by account, because updateTeamsOf replaces the contact objects and
   * comparing those would rebuild the rows.
   */
  protected readonly identify = (_: number, { userAccountId }: Contact) => userAccountId;
  /**
   * Starts from the input and takes local updates on top. A new value of members discards these
   * updates.
   */
  private readonly membersWithChanges = linkedSignal(() => this.members());
  protected readonly team1 = signal<ContactLabel | undefined>(undefined);
  protected readonly team2 = signal<ContactLabel | undefined>(undefined);
  /**
   * Undefined while no team is chosen, but an empty list for a team without members to move.
   */
  protected readonly team1List = computed(() => this.membersOfTeam(this.team1()));
  protected readonly team2List = computed(() => this.membersOfTeam(this.team2()));
  private readonly selectedIds = signal<ReadonlySet<number>>(new Set());
  /**
   * Ticks count only for people listed in the first team. An id that has left the list is ignored,
   * even if it is still in selectedIds.
   */
  protected readonly selected = computed(
    () => this.team1List()?.filter(({ userAccountId }) => this.selectedIds().has(userAccountId)) ?? [],
  );
  protected readonly sendNotifications = signal(true);
  private changes = 0;

  protected teamOf(side: Side): ContactLabel | undefined {
    return side === 'team1' ? this.team1() : this.team2();
  }

  /**
   * Moving within the same team is refused: moveMember would find the person there already, skip
   * the addition and then remove them.
   */
  protected canMove(): boolean {
    const [oldTeam, newTeam] = [this.team1(), this.team2()];
    const areTeamsChosen = !!oldTeam && !!newTeam && oldTeam.contactLabelId !== newTeam.contactLabelId;
    return areTeamsChosen && this.selected().length > 0;
  }

  protected async selectTeam(side: Side): Promise<void> {
    const user = this.account.getCurrentUser();
    const options = { allSections: true, notMultiple: true };
    const chosenTeams = await this.teamChooser.chooseTeam(user, 'event', options);
    const chosenId = chosenTeams?.[0]?.contactLabelId;
    // Looks up the full label by its id. If the chooser is closed without a choice, nothing
    // matches and the previous team stays.
    const team = this.contactLabels().find(({ contactLabelId }) => contactLabelId === chosenId);
    if (!team) return;

    if (side === 'team1') {
      this.team1.set(team);
      // Ticks belong to the first team, so they go when it is chosen anew. Changing the target
      // keeps them.
      this.selectedIds.set(new Set());
    } else {
      this.team2.set(team);
    }
  }

  protected toggleSelected({ userAccountId }: Contact): void {
    // Works on a copy, because a signal doesn't notify its readers when the set that it holds is
    // changed in place.
    const selectedIds = new Set(this.selectedIds());
    if (selectedIds.has(userAccountId)) {
      selectedIds.delete(userAccountId);
    } else {
      selectedIds.add(userAccountId);
    }
    this.selectedIds.set(selectedIds);
  }

  protected isSelected({ userAccountId }: Contact): boolean {
    return this.selectedIds().has(userAccountId);
  }

  /** Ticks all players, or removes all ticks. Coaches rarely change teams with all their players. */
  protected toggleAll(): void {
    const team = this.team1();
    const members = this.team1List() ?? [];
    const players = team ? members.filter((member) => membershipOf(member, team)?.clubRole.isPlayer) : [];
    // A team without players, such as a committee, falls back to all its members. With 12 players
    // and 2 coaches, the first tap ticks the 12 and the second clears everything.
    const membersToTick = players.length ? players : members;
    const areAllTicked = membersToTick.every((member) => this.isSelected(member));
    if (areAllTicked) {
      this.selectedIds.set(new Set());
    } else {
      // Replaces the ticks instead of adding to them, so a coach ticked by hand is unticked here.
      this.selectedIds.set(new Set(membersToTick.map(({ userAccountId }) => userAccountId)));
    }
  }

  /** The role of somebody who doesn't play. */
  protected nonPlayerRoleOf(member: Contact, team: ContactLabel | undefined): string {
    // Empty for players, and also when no team is chosen or the person has no live membership in
    // it.
    const role = team && membershipOf(member, team)?.clubRole;
    return role && !role.isPlayer ? role.name : '';
  }

  protected toggleNotifications(): void {
    const isOn = !this.sendNotifications();
    this.sendNotifications.set(isOn);
    void this.toasts.presentToast(`teamMigration.${isOn ? 'notificationsOn' : 'notificationsOff'}`);
  }

  /**
   * Adds the members to the new team, then removes them from the old one. Those whom the server refuses stay in their
   * team, and stay ticked for another try.
   */
  protected readonly doMove = new Task(async () => {
    const [oldTeam, newTeam] = [this.team1(), this.team2()];
    if (!oldTeam || !newTeam || !this.canMove()) return;

    const members = this.selected();
    // Starts with everybody and shrinks with each success. If the person stops the run, those not
    // reached yet are still in it and stay ticked.
    const remainingMembers = new Set(members);
    const moveAndUntick = async (member: Contact) => {
      const isMoved = await this.moveMember(member, oldTeam, newTeam);
      if (isMoved) {
        // Works by object identity: member comes from the same snapshot as the set, although
        // updateTeamsOf has put new objects into the list since.
        remainingMembers.delete(member);
      }
    };
    await this.progress.runWithProgress('teamMigration.moving', members, moveAndUntick, { canStop: true });
    this.selectedIds.set(new Set([...remainingMembers].map(({ userAccountId }) => userAccountId)));
    // With 5 ticked and 1 refused, this reports 4 moved and names the one who remains.
    this.showResult(members.length - remainingMembers.size, [...remainingMembers]);
  });

  private showResult(movedCount: number, remainingMembers: readonly Contact[]): void {
    const result = this.language.text('teamMigration.moved', { count: movedCount });
    if (remainingMembers.length) {
      const names = remainingMembers.map(fullName).join(', ');
      void this.toasts.presentToastWithOptions(this.language.text('squads.left', { names }), result);
    } else {
      void this.toasts.presentToast(result);
    }
  }

  /**
   * False during a move, while the count that resultOnDismiss returns may still grow.
   */
  protected override canLeave(): boolean {
    return !this.doMove.running();
  }

  protected override resultOnDismiss(): { changes: number } {
    return { changes: this.changes };
  }

  /**
   * True means that nothing is left to do for this member, and false keeps them ticked. Adding
   * comes first, so a failure halfway leaves them in both teams, not in none.
   */
  private async moveMember(member: Contact, oldTeam: ContactLabel, newTeam: ContactLabel): Promise<boolean> {
    const oldMembership = membershipOf(member, oldTeam);
    // Without a live membership in the old team there is nothing to move, so this counts as done.
    if (!oldMembership) return true;

    const { addressLabelId, clubRole } = oldMembership;
    const isAdded = await this.addToTeam(member, newTeam, clubRole.clubRoleId);
    if (!isAdded) return false;

    // Raised before the removal, so the caller hears of a change even if the removal then fails.
    this.changes++;
    const { userAccountId } = member;
    const isRemoved = await this.roles.unLabelUser(userAccountId, oldTeam.contactLabelId, addressLabelId);
    // The local copy already shows the new team. Another try therefore skips the addition and only
    // repeats the removal.
    if (!isRemoved) return false;

    this.updateTeamsOf(member, (memberships) =>
      memberships.filter((membership) => membership.addressLabelId !== addressLabelId),
    );
    return true;
  }

  /**
   * Returns true if the person is in the team afterwards, whether added now or there before. The
   * role from the old team is carried over.
   */
  private async addToTeam(member: Contact, team: ContactLabel, clubRoleId: number): Promise<boolean> {
    const existingMembership = membershipOf(member, team);
    // A coach may be in the new team already, but only as the parent of a player. Then add them with their role, too.
    const isAlreadyInTeam = !!existingMembership && !isGuardian(existingMembership);
    if (isAlreadyInTeam) return true;

    const newMembership = await this.roles.addMember(
      member.userAccountId,
      team.contactLabelId,
      clubRoleId,
      this.sendNotifications(),
    );
    if (!newMembership) return false;

    this.updateTeamsOf(member, (memberships) => [
      ...memberships.filter((membership) => membership !== existingMembership),
      newMembership,
    ]);
    return true;
  }

  /**
   * Builds new contacts and a new list, so the team lists are computed again. Contacts that
   * callers already hold keep their old memberships.
   */
  private updateTeamsOf(
    { userAccountId }: Contact,
    change: (memberships: AddressLabel[]) => AddressLabel[],
  ): void {
    this.membersWithChanges.update((members) =>
      members.map((member) =>
        member.userAccountId === userAccountId
          ? { ...member, addressLabels: change(member.addressLabels) }
          : member,
      ),
    );
  }

  /**
   * Leaves out guardians and people who are still waiting, so neither can be ticked or moved.
   */
  private membersOfTeam(team: ContactLabel | undefined): Contact[] | undefined {
    if (!team) return undefined;
    return this.membersWithChanges().filter((member) => {
      const membership = membershipOf(member, team);
      return !!membership && !isGuardian(membership) && !isWaiting(member);
    });
  }
}

const isGuardian = ({ clubRole }: AddressLabel) => clubRole.name === 'Guardian';

/**
 * Only live memberships count, so an ended one neither lists somebody in a team nor stops them
 * from being added again. If several match, the first one is used.
 */
const membershipOf = ({ addressLabels }: Contact, { contactLabelId }: ContactLabel) =>
  addressLabels.find((membership) => isLive(membership) && membership.contactLabelId === contactLabelId);
