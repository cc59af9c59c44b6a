import { computed, inject, Injectable } from '@angular/core';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { dependantIdsOf, fullName, isLive, withDescendantLabels } from '@common/members';
import type { AddressLabel, Contact, ContactLabel } from '@common/wire/contacts';
import { MembersTableService } from './members-table.service';

export interface SquadLabel {
  contactLabel: ContactLabel;
  /** The number of levels above this group. */
  depthIndex: number;
  /** The number of selected members who are on this team. */
  count: number;
}

const isOnTeam = ({ addressLabels }: Contact, { contactLabelId }: ContactLabel) =>
  addressLabels.some((place) => isLive(place) && place.contactLabelId === contactLabelId);

const isGuardianOnTeam = (
  { addressLabels }: Contact,
  { contactLabelId }: Pick<ContactLabel, 'contactLabelId'>,
) =>
  addressLabels.some(
    (place) => place.contactLabelId === contactLabelId && place.clubRole.name === 'Guardian',
  );

/**
 * Whether a parent is only on the team because of a selected child. They are then moved together with the child, and
 * don't become a player.
 */
function movesWithChild(parent: Contact, ticked: readonly Contact[]): boolean {
  const childIds = new Set(dependantIdsOf(parent, parent.addressBookId));
  return ticked.some(
    ({ userAccountId, addressLabels }) =>
      childIds.has(userAccountId) &&
      addressLabels.some((place) => isLive(place) && isGuardianOnTeam(parent, place)),
  );
}

/** Whether a member only manages the team that is being moved. They must not become a player of the new one. */
function onlyManagesTheirTeam(
  member: Contact,
  ticked: readonly Contact[],
  current: ReadonlyMap<number, ContactLabel>,
): boolean {
  const playsThere = ({ addressLabels }: Contact, { contactLabelId: id }: AddressLabel) =>
    addressLabels.some((one) => isLive(one) && one.contactLabelId === id && one.clubRole.isPlayer);
  // Only roles from this season count.
  const shared = member.addressLabels.filter(
    (place) =>
      isLive(place) &&
      current.has(place.contactLabelId) &&
      ticked.some((other) => other !== member && playsThere(other, place)),
  );
  return (
    shared.some(({ clubRole }) => clubRole.isManager) && !shared.some((place) => playsThere(member, place))
  );
}

/** Adds the members who are selected in the table to a team, or removes them from it. */
@Injectable()
export class SquadsService {
  private readonly alerts = inject(AlertsService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly progress = inject(ProgressService);
  private readonly roles = inject(ClubRolesService);
  private readonly table = inject(MembersTableService);
  private readonly toasts = inject(ToastService);

  readonly selectedUsers = this.table.selectedUsers;
  /** The teams and groups of the selected sections, in the club's order. */
  readonly viewContactLabels = computed<SquadLabel[]>(() => {
    const byId = this.table.contactLabelsById();
    // People who only manage some sections can't add members to others.
    const [chosen, managed] = [this.table.currentSections(), this.table.managedSections() ?? []];
    const sections = (chosen.length ? chosen : managed).map(({ contactLabelId }) => contactLabelId);
    const within = sections.length ? withDescendantLabels(sections, byId) : undefined;
    const depths = new Map<number, number>();
    return this.labels
      .flattenLabelTree(false, false, this.table.contactLabels())
      .filter(({ contactLabelId }) => !within || within.has(contactLabelId))
      .map((contactLabel) => {
        const { contactLabelId, parentContactLabelId } = contactLabel;
        const depthIndex = (depths.get(parentContactLabelId) ?? -1) + 1;
        depths.set(contactLabelId, depthIndex);
        const count = this.selectedUsers().filter((member) => isOnTeam(member, contactLabel)).length;
        return { contactLabel, depthIndex, count };
      });
  });

  unselect({ userAccountId }: Contact): void {
    this.table.selectOnly(this.selectedUsers().filter((member) => member.userAccountId !== userAccountId));
  }

  /** Adds the selected members to a team. Those who are already on it keep their role. */
  async addSelectedToTeam(label: ContactLabel, sendNotifications: boolean): Promise<void> {
    const ticked = this.selectedUsers();
    const newcomers = ticked.filter((member) => !isOnTeam(member, label));
    const others = newcomers.filter((member) => !movesWithChild(member, ticked));
    const leaders = others.filter((member) =>
      onlyManagesTheirTeam(member, ticked, this.table.contactLabelsById()),
    );
    const members = others.filter((member) => !leaders.includes(member));
    const [along, leading] = [newcomers.length - others.length, leaders.length];
    const { name, contactLabelId } = label;
    const names = leaders.map(fullName).join(', ');
    if (!members.length) {
      const why = leading ? 'leading' : ticked.length ? 'allThere' : 'nobody';
      const told = { name, names, count: leading };
      return void this.toasts.presentToast(this.language.text(`squads.${why}`, told));
    }
    if (!(await this.confirmChange('add', members.length, name, { along, leading }, names))) return;

    const player = await this.roles.getPlayerRole();
    if (!player) return void this.toasts.presentToast('contactsImport.noPlayer');
    await this.changeMembers('add', members, name, async ({ userAccountId }) => {
      const place = [userAccountId, contactLabelId, player.clubRoleId, sendNotifications] as const;
      return !!(await this.roles.addMember(...place));
    });
  }

  async removeSelectedFromTeam(label: ContactLabel): Promise<void> {
    const { name, contactLabelId } = label;
    const here = this.selectedUsers().filter((member) => isOnTeam(member, label));
    // Guardians are removed first. When their last child leaves the team, they are removed automatically, and a later
    // request for them would fail.
    const members = [
      ...here.filter((member) => isGuardianOnTeam(member, label)),
      ...here.filter((member) => !isGuardianOnTeam(member, label)),
    ];
    // Roles from previous seasons don't count, because they give no access to the club.
    const current = this.table.contactLabelsById();
    const others = members.filter(({ addressLabels }) =>
      addressLabels.some(
        (place) =>
          isLive(place) && place.contactLabelId !== contactLabelId && current.has(place.contactLabelId),
      ),
    );
    const alone = members.length - others.length;
    if (!(await this.confirmChange('remove', members.length, name, { alone }))) return;

    // Keeps members without a team in the table, so that they can be added to another one.
    this.table.keepInTable(members.map(({ userAccountId }) => userAccountId));
    await this.changeMembers('remove', members, name, async ({ userAccountId, addressLabels }) => {
      const isHere = (place: AddressLabel) => isLive(place) && place.contactLabelId === contactLabelId;
      for (const { addressLabelId } of addressLabels.filter(isHere)) {
        if (!(await this.roles.unLabelUser(userAccountId, contactLabelId, addressLabelId))) return false;
      }
      return true;
    });
  }

  private confirmChange(
    what: 'add' | 'remove',
    count: number,
    name: string,
    noted: Partial<Record<'along' | 'leading' | 'alone', number>>,
    names = '',
  ): Promise<boolean> {
    const question = this.language.text(`squads.${what}.question`, { count, name });
    const notes = Object.entries(noted).flatMap(([note, some]) =>
      some ? this.language.text(`squads.${note}`, { count: some, names }) : [],
    );
    return this.alerts.confirm(`squads.${what}.title`, [question, ...notes].join(' '), 'Yes');
  }

  private async changeMembers(
    what: 'add' | 'remove',
    members: Contact[],
    name: string,
    work: (member: Contact) => Promise<boolean>,
  ): Promise<void> {
    const done = new Set<number>();
    await this.progress.runWithProgress(
      `squads.${what}.title`,
      members,
      async (member) => {
        if (await work(member)) {
          done.add(member.userAccountId);
        }
      },
      { canStop: true },
    );
    const left = members.filter(({ userAccountId }) => !done.has(userAccountId));
    // Members for whom this has failed stay selected, for another attempt.
    this.table.selectOnly(left);
    const result = this.language.text(`squads.${what}.done`, { count: done.size, name });
    if (!left.length) return void this.toasts.presentToast(result);

    const names = left.map(fullName).join(', ');
    void this.toasts.presentToastWithOptions(this.language.text('squads.left', { names }), result);
  }
}
