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
  protected readonly identify = (_: number, { userAccountId }: Contact) => userAccountId;
  private readonly membersWithChanges = linkedSignal(() => this.members());
  protected readonly team1 = signal<ContactLabel | undefined>(undefined);
  protected readonly team2 = signal<ContactLabel | undefined>(undefined);
  protected readonly team1List = computed(() => this.membersOfTeam(this.team1()));
  protected readonly team2List = computed(() => this.membersOfTeam(this.team2()));
  private readonly selectedIds = signal<ReadonlySet<number>>(new Set());
  protected readonly selected = computed(
    () => this.team1List()?.filter(({ userAccountId }) => this.selectedIds().has(userAccountId)) ?? [],
  );
  protected readonly sendNotifications = signal(true);
  private changes = 0;

  protected teamOf(side: Side): ContactLabel | undefined {
    return side === 'team1' ? this.team1() : this.team2();
  }

  protected canMove(): boolean {
    const [from, to] = [this.team1(), this.team2()];
    return !!from && !!to && from.contactLabelId !== to.contactLabelId && !!this.selected().length;
  }

  protected async selectTeam(side: Side): Promise<void> {
    const options = { allSections: true, notMultiple: true };
    const chosen = await this.teamChooser.chooseTeam(this.account.getCurrentUser(), 'event', options);
    const team = this.contactLabels().find(
      ({ contactLabelId }) => contactLabelId === chosen?.[0]?.contactLabelId,
    );
    if (!team) return;
    if (side === 'team2') return this.team2.set(team);

    this.team1.set(team);
    this.selectedIds.set(new Set());
  }

  protected toggleSelected({ userAccountId }: Contact): void {
    const ticked = new Set(this.selectedIds());
    if (!ticked.delete(userAccountId)) {
      ticked.add(userAccountId);
    }
    this.selectedIds.set(ticked);
  }

  protected isSelected({ userAccountId }: Contact): boolean {
    return this.selectedIds().has(userAccountId);
  }

  /** Ticks all players, or removes all ticks. Coaches rarely change teams with all their players. */
  protected toggleAll(): void {
    const [list, team] = [this.team1List() ?? [], this.team1()];
    const players = team ? list.filter((member) => membershipOf(member, team)?.clubRole.isPlayer) : [];
    const all = players.length ? players : list;
    const isAll = all.every((member) => this.isSelected(member));
    this.selectedIds.set(new Set(isAll ? [] : all.map(({ userAccountId }) => userAccountId)));
  }

  /** The role of somebody who doesn't play. */
  protected nonPlayerRoleOf(member: Contact, team: ContactLabel | undefined): string {
    const role = team && membershipOf(member, team)?.clubRole;
    return role && !role.isPlayer ? role.name : '';
  }

  protected toggleNotifications(): void {
    this.sendNotifications.update((isOn) => !isOn);
    const key = this.sendNotifications() ? 'notificationsOn' : 'notificationsOff';
    void this.toasts.presentToast(`teamMigration.${key}`);
  }

  /**
   * Adds the members to the new team, then removes them from the old one. Those whom the server refuses stay in their
   * team, and stay ticked for another try.
   */
  protected readonly doMove = new Task(async () => {
    const [from, to] = [this.team1(), this.team2()];
    if (!from || !to || !this.canMove()) return;

    const members = this.selected();
    const left = new Set(members);
    const work = async (member: Contact) => {
      if (await this.moveMember(member, from, to)) {
        left.delete(member);
      }
    };
    await this.progress.runWithProgress('teamMigration.moving', members, work, { canStop: true });
    this.selectedIds.set(new Set([...left].map(({ userAccountId }) => userAccountId)));
    const stayed = members.filter((member) => left.has(member)).length;
    const result = this.language.text('teamMigration.moved', { count: members.length - stayed });
    if (!left.size) return void this.toasts.presentToast(result);

    const names = [...left].map(fullName).join(', ');
    void this.toasts.presentToastWithOptions(this.language.text('squads.left', { names }), result);
  });

  protected override canLeave(): boolean {
    return !this.doMove.running();
  }

  protected override resultOnDismiss(): { changes: number } {
    return { changes: this.changes };
  }

  private async moveMember(member: Contact, from: ContactLabel, to: ContactLabel): Promise<boolean> {
    const { userAccountId } = member;
    const place = membershipOf(member, from);
    if (!place) return true;

    const { clubRoleId } = place.clubRole;
    const known = membershipOf(member, to);
    // A coach may be in the new team already, but only as the parent of a player. Then add them with their role, too.
    const added =
      known && !isGuardian(known)
        ? known
        : await this.roles.addMember(userAccountId, to.contactLabelId, clubRoleId, this.sendNotifications());
    if (!added) return false;

    this.changes++;
    this.updateTeamsOf(member, (places) => [...places.filter((other) => other !== known), added]);
    if (!(await this.roles.unLabelUser(userAccountId, from.contactLabelId, place.addressLabelId)))
      return false;

    this.updateTeamsOf(member, (places) =>
      places.filter(({ addressLabelId }) => addressLabelId !== place.addressLabelId),
    );
    return true;
  }

  private updateTeamsOf(
    { userAccountId }: Contact,
    change: (places: AddressLabel[]) => AddressLabel[],
  ): void {
    this.membersWithChanges.update((people) =>
      people.map((member) =>
        member.userAccountId === userAccountId
          ? { ...member, addressLabels: change(member.addressLabels) }
          : member,
      ),
    );
  }

  private membersOfTeam(team: ContactLabel | undefined): Contact[] | undefined {
    return (
      team &&
      this.membersWithChanges().filter((member) => {
        const place = membershipOf(member, team);
        return !!place && !isGuardian(place) && !isWaiting(member);
      })
    );
  }
}

const isGuardian = (place: AddressLabel | undefined) => place?.clubRole.name === 'Guardian';

const membershipOf = ({ addressLabels }: Contact, { contactLabelId }: ContactLabel) =>
  addressLabels.find((place) => isLive(place) && place.contactLabelId === contactLabelId);
