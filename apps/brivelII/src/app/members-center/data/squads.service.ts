import { computed, inject, Service } from '@angular/core';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { GroupMembersService } from '@app/contacts/data/group-members.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { dependantIdsOf, fullName, isLive, withDescendantLabels } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { MembersTableService } from './members-table.service';

export interface SquadLabel {
  contactLabel: ContactLabel;
  /** The number of levels above this group. */
  depthIndex: number;
  /** The number of selected members who are on this team. */
  count: number;
}

const isOnTeam = ({ addressLabels }: Contact, { contactLabelId }: ContactLabel) =>
  addressLabels.some((role) => isLive(role) && role.contactLabelId === contactLabelId);

const isGuardianOnTeam = (
  { addressLabels }: Contact,
  { contactLabelId }: Pick<ContactLabel, 'contactLabelId'>,
) =>
  addressLabels.some((role) => role.contactLabelId === contactLabelId && role.clubRole.name === 'Guardian');

/**
 * Whether a parent is only on the team because of a selected child. They are then moved together with the child, and
 * don't become a player.
 */
function isMovedWithChild(parent: Contact, selectedMembers: readonly Contact[]): boolean {
  const childIds = dependantIdsOf(parent, parent.addressBookId);
  const selectedChildren = selectedMembers.filter(({ userAccountId }) => childIds.includes(userAccountId));
  return selectedChildren.some(({ addressLabels }) =>
    addressLabels.some((childRole) => isLive(childRole) && isGuardianOnTeam(parent, childRole)),
  );
}

/** Whether a member only manages the team that is being moved. They must not become a player of the new one. */
function isOnlyManagerOfMovedTeam(
  member: Contact,
  selectedMembers: readonly Contact[],
  currentLabels: ReadonlyMap<number, ContactLabel>,
): boolean {
  const otherMembers = selectedMembers.filter((other) => other !== member);
  const isMovedTeam = (teamId: number) =>
    currentLabels.has(teamId) && otherMembers.some((other) => isPlayerOn(other, teamId));
  const rolesInMovedTeams = member.addressLabels.filter(
    (role) => isLive(role) && isMovedTeam(role.contactLabelId),
  );
  const isManager = rolesInMovedTeams.some(({ clubRole }) => clubRole.isManager);
  const isPlayer = rolesInMovedTeams.some(({ contactLabelId }) => isPlayerOn(member, contactLabelId));
  return isManager && !isPlayer;
}

const isPlayerOn = ({ addressLabels }: Contact, teamId: number) =>
  addressLabels.some((role) => isLive(role) && role.contactLabelId === teamId && role.clubRole.isPlayer);

/** Adds the members who are selected in the table to a team, or removes them from it. */
@Service({ autoProvided: false })
export class SquadsService {
  private readonly alerts = inject(AlertsService);
  private readonly groups = inject(GroupMembersService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly progress = inject(ProgressService);
  private readonly roles = inject(ClubRolesService);
  private readonly table = inject(MembersTableService);
  private readonly toasts = inject(ToastService);

  readonly selectedUsers = this.table.selectedUsers;
  /** The teams and groups of the selected sections, in the club's order. */
  readonly viewContactLabels = computed<SquadLabel[]>(() => {
    const labelsById = this.table.contactLabelsById();
    const selectedSections = this.table.currentSections();
    // People who only manage some sections can't add members to others.
    const managedSections = this.table.managedSections() ?? [];
    const sections = selectedSections.length ? selectedSections : managedSections;
    const sectionIds = sections.map(({ contactLabelId }) => contactLabelId);
    const visibleIds = sectionIds.length ? withDescendantLabels(sectionIds, labelsById) : undefined;
    const depths = new Map<number, number>();
    return this.labels
      .flattenLabelTree(false, false, this.table.contactLabels())
      .filter(({ contactLabelId }) => !visibleIds || visibleIds.has(contactLabelId))
      .map((contactLabel) => {
        const parentDepth = depths.get(contactLabel.parentContactLabelId) ?? -1;
        const depthIndex = parentDepth + 1;
        depths.set(contactLabel.contactLabelId, depthIndex);
        const count = this.selectedUsers().filter((member) => isOnTeam(member, contactLabel)).length;
        return { contactLabel, depthIndex, count };
      });
  });

  unselect(unselectedMember: Contact): void {
    const otherMembers = this.selectedUsers().filter(
      ({ userAccountId }) => userAccountId !== unselectedMember.userAccountId,
    );
    this.table.selectOnly(otherMembers);
  }

  /** Adds the selected members to a team. Those who are already on it keep their role. */
  async addSelectedToTeam(team: ContactLabel, sendNotifications: boolean): Promise<void> {
    const selectedMembers = this.selectedUsers();
    const newMembers = selectedMembers.filter((member) => !isOnTeam(member, team));
    const membersWithoutParents = newMembers.filter((member) => !isMovedWithChild(member, selectedMembers));
    // Coaches are ordinary members of a management group.
    const managers = team.displayManagement
      ? []
      : membersWithoutParents.filter((member) =>
          isOnlyManagerOfMovedTeam(member, selectedMembers, this.table.contactLabelsById()),
        );
    const players = membersWithoutParents.filter((member) => !managers.includes(member));
    const managerNames = managers.map(fullName).join(', ');
    if (!players.length) {
      this.explainWhyNobodyIsAdded(team, managers, managerNames);
      return;
    }

    const notes = {
      guardiansToo: newMembers.length - membersWithoutParents.length,
      managersLeftOut: managers.length,
    };
    const isSure = await this.confirmChange('add', players.length, team.name, notes, managerNames);
    if (!isSure) return;

    const playerRole = await this.roles.getPlayerRole();
    if (!playerRole) {
      void this.toasts.presentToast('contactsImport.noPlayer');
      return;
    }
    await this.changeMembers('add', players, team.name, async ({ userAccountId }) => {
      const { contactLabelId } = team;
      const { clubRoleId } = playerRole;
      return !!(await this.roles.addMember(userAccountId, contactLabelId, clubRoleId, sendNotifications));
    });
  }

  private explainWhyNobodyIsAdded(
    { name }: ContactLabel,
    managers: readonly Contact[],
    managerNames: string,
  ): void {
    const isAnybodySelected = this.selectedUsers().length > 0;
    let reason = isAnybodySelected ? 'allThere' : 'nobody';
    if (managers.length) {
      reason = 'managersLeftOut';
    }
    const values = { name, names: managerNames, count: managers.length };
    void this.toasts.presentToast(this.language.text(`squads.${reason}`, values));
  }

  async removeSelectedFromTeam(team: ContactLabel): Promise<void> {
    const selectedMembers = this.selectedUsers();
    const selectedTeamMembers = selectedMembers.filter((member) => isOnTeam(member, team));
    // When the players of a team move on, its coach stays. To remove a coach, people select only the coach.
    const removedTeam = new Map([[team.contactLabelId, team]]);
    const managers = selectedTeamMembers.filter((member) =>
      isOnlyManagerOfMovedTeam(member, selectedMembers, removedTeam),
    );
    const teamMembers = selectedTeamMembers.filter((member) => !managers.includes(member));
    // Guardians are removed first. When their last child leaves the team, they are removed automatically, and a later
    // request for them would fail.
    const guardiansFirst = [
      ...teamMembers.filter((member) => isGuardianOnTeam(member, team)),
      ...teamMembers.filter((member) => !isGuardianOnTeam(member, team)),
    ];
    const membersWithoutOtherTeam = teamMembers.filter((member) => !this.isOnOtherTeam(member, team));
    const removedIds = new Set(teamMembers.map(({ userAccountId }) => userAccountId));
    const connectedGuardians = teamMembers.filter((member) =>
      this.groups
        .findChildrenInTeam(member, team.contactLabelId)
        .some((child) => !removedIds.has(child.userAccountId)),
    );
    const notes = {
      withoutOtherTeam: membersWithoutOtherTeam.length,
      guardiansStay: connectedGuardians.length,
      managersStay: managers.length,
    };
    const managerNames = managers.map(fullName).join(', ');
    const isSure = await this.confirmChange('remove', teamMembers.length, team.name, notes, managerNames);
    if (!isSure) return;

    // Keeps members without a team in the table, so that they can be added to another one.
    this.table.keepInTable(guardiansFirst.map(({ userAccountId }) => userAccountId));
    await this.changeMembers('remove', guardiansFirst, team.name, (member) => this.removeRoles(member, team));
  }

  /** Whether a member has a role in another team of this season. Older roles give no access to the club. */
  private isOnOtherTeam({ addressLabels }: Contact, team: ContactLabel): boolean {
    const currentLabels = this.table.contactLabelsById();
    return addressLabels.some((role) => {
      const isCurrent = isLive(role) && currentLabels.has(role.contactLabelId);
      return isCurrent && role.contactLabelId !== team.contactLabelId;
    });
  }

  private async removeRoles(
    { userAccountId, addressLabels }: Contact,
    { contactLabelId }: ContactLabel,
  ): Promise<boolean> {
    const roles = addressLabels.filter((role) => isLive(role) && role.contactLabelId === contactLabelId);
    for (const { addressLabelId } of roles) {
      const isRemoved = await this.roles.unLabelUser(userAccountId, contactLabelId, addressLabelId);
      if (!isRemoved) return false;
    }
    return true;
  }

  /** Asks for confirmation. `noteCounts` has the number of members to whom each additional note applies. */
  private confirmChange(
    change: 'add' | 'remove',
    count: number,
    teamName: string,
    noteCounts: Partial<
      Record<
        'guardiansStay' | 'guardiansToo' | 'managersLeftOut' | 'managersStay' | 'withoutOtherTeam',
        number
      >
    >,
    managerNames = '',
  ): Promise<boolean> {
    const question = this.language.text(`squads.${change}.question`, { count, name: teamName });
    const notes = Object.entries(noteCounts)
      .filter(([, noteCount]) => noteCount)
      .map(([note, noteCount]) =>
        this.language.text(`squads.${note}`, { count: noteCount, names: managerNames }),
      );
    return this.alerts.confirm(`squads.${change}.title`, [question, ...notes].join(' '), 'Yes');
  }

  /** Changes the members one after another, and then shows the result. */
  private async changeMembers(
    change: 'add' | 'remove',
    members: Contact[],
    teamName: string,
    changeMember: (member: Contact) => Promise<boolean>,
  ): Promise<void> {
    const changedIds = new Set<number>();
    await this.progress.runWithProgress(
      `squads.${change}.title`,
      members,
      async (member) => {
        const isChanged = await changeMember(member);
        if (isChanged) {
          changedIds.add(member.userAccountId);
        }
      },
      { canStop: true },
    );
    // Members for whom this has failed stay selected, for another attempt.
    const failedMembers = members.filter(({ userAccountId }) => !changedIds.has(userAccountId));
    this.table.selectOnly(failedMembers);
    const result = this.language.text(`squads.${change}.done`, { count: changedIds.size, name: teamName });
    if (!failedMembers.length) {
      void this.toasts.presentToast(result);
      return;
    }

    const names = failedMembers.map(fullName).join(', ');
    void this.toasts.presentToastWithOptions(this.language.text('squads.left', { names }), result);
  }
}
