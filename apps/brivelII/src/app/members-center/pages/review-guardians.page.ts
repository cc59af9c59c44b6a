/*
 * Compares the roles of guardians with the teams of their children and turns each mismatch into a
 * row with actions that correct it. `findProblems` stores the mismatches in `lists`, and the rows
 * are computed from there, while `working` and `done` record the progress by row key. After a role
 * is added or removed, the member is reloaded into `latestMembers`, which then takes precedence
 * over the `members` input. `lists` is renewed only at the start and when a list is opened or
 * left, so corrected entries don't vanish under the user's finger.
 */
import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { broadcastComposer } from '@app/chats/chats.screens';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRolesService } from '@app/contacts/data/club-roles.service';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { firstDefinedValue } from '@common/loadable';
import { ageOf, fullName, isLive, labelsById } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import {
  type GuardianReview,
  type MissingGuardianRole,
  reviewGuardians,
  type UnneededGuardianRole,
} from '../data/guardian-review';
import { familyLinks } from '../members-center.screens';

/**
 * These strings are also property names of `GuardianReview`, keys of `columnHeads` and parts of
 * translation keys, so a new or renamed kind has to match in all of these places.
 */
const problemKinds = ['guardiansNotLinked', 'guardiansLinksNoDep', 'depWithNoGuardian'] as const;
type ProblemKind = (typeof problemKinds)[number];

const columnHeads: Record<ProblemKind, string[]> = {
  guardiansNotLinked: ['guardian', 'child', 'team'],
  guardiansLinksNoDep: ['guardian', 'team'],
  depWithNoGuardian: ['child', 'teams'],
};

interface ProblemRow {
  /**
   * Identifies the row in `working` and `done`. It has to be unique within the list and stay the
   * same when the rows are computed again, or the marks would be lost.
   */
  key: string;
  /** The texts of the row, in the order of `columnHeads`. */
  cells: string[];
  /**
   * The order matters: the first action is the recommended one, which `resolveAll` runs without
   * asking about each row.
   */
  actions: { text: string; values?: object; run: () => unknown }[];
}

/** The key of the row for a child without a guardian. */
const childKey = ({ userAccountId }: Contact) => `child ${userAccountId}`;

/**
 * Finds guardians who aren't on the teams of their children, and children without a guardian, and offers to correct
 * this.
 */
@Component({
  selector: 'app-review-guardians',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './review-guardians.page.html',
  styles: `
    .entry {
      display: flex;
      align-items: center;
      gap: var(--space-4);
    }
    .entry > div {
      flex: 1;
      display: grid;
      gap: var(--space-1);
    }
    .entry strong {
      font: var(--kit-title);
    }
    .scroll {
      overflow-x: auto;
    }
    .end {
      text-align: end;
    }
  `,
})
export class ReviewGuardiansComponent extends ModalScreen<void> implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly centre = inject(PaymentCenterService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly roles = inject(ClubRolesService);
  private readonly toasts = inject(ToastService);

  readonly members = input.required<Contact[]>();
  readonly currentClub = input.required<ClubRecord>();
  readonly contactLabels = input.required<ContactLabel[]>();

  protected readonly problemKinds = problemKinds;
  /** The open list. Empty for the summary. */
  protected readonly review = signal<ProblemKind | ''>('');
  /** The lists as they were opened. Corrected entries stay visible with a mark. */
  protected readonly lists = signal<GuardianReview | undefined>(undefined);
  protected readonly guardians = computed(() => this.lists()?.guardians);
  /**
   * False until the first check has finished, so the page doesn't report that all is well too
   * early.
   */
  protected readonly hasNoProblems = computed(() => {
    const lists = this.lists();
    return !!lists && problemKinds.every((kind) => !lists[kind].length);
  });
  /**
   * The keys of rows whose action is running. This set and `done` are replaced and never changed
   * in place, because a signal compares references and wouldn't notice an added key.
   */
  protected readonly working = signal<ReadonlySet<string>>(new Set());
  protected readonly done = signal<ReadonlySet<string>>(new Set());
  protected readonly resolveAllWorking = signal(false);
  protected readonly canResolveAll = computed(() => {
    // With one entry left, a list of guardians can still be resolved (1 >= 1), but the list of
    // children can't (1 < 2). In the summary there are no rows, so the count is 0 and the result
    // is false.
    const unresolvedCount = this.rows().filter(({ key }) => !this.done().has(key)).length;
    // An adult can write to several children, but not to a single one without a guardian.
    const minCount = this.review() === 'depWithNoGuardian' ? 2 : 1;
    return unresolvedCount >= minCount;
  });

  protected readonly columnHeads = computed(() => {
    const kind = this.review();
    return kind ? columnHeads[kind] : [];
  });
  /** The rows of the open list. */
  protected readonly rows = computed<ProblemRow[]>(() => {
    const lists = this.lists();
    switch (this.review()) {
      case 'guardiansNotLinked':
        return lists?.guardiansNotLinked.map((role) => this.createMissingRoleRow(role)) ?? [];
      case 'guardiansLinksNoDep':
        // Building these rows reads `membersById`, so they are computed again whenever a member is
        // reloaded, and their actions follow the roles that are left.
        return lists?.guardiansLinksNoDep.map((role) => this.createUnneededRoleRow(role)) ?? [];
      case 'depWithNoGuardian':
        return lists?.depWithNoGuardian.map((child) => this.createChildRow(child)) ?? [];
      case '':
        return [];
    }
  });

  ngOnInit(): void {
    // This can take a moment in a large club, so the placeholders are rendered first.
    setTimeout(() => this.findProblems());
  }

  protected doReview(kind: ProblemKind): void {
    // Checks again before the list opens, so entries corrected earlier are gone and the list
    // starts without marks.
    this.findProblems();
    this.review.set(kind);
  }

  /** Returns to the summary, which no longer contains the corrected entries. */
  protected returnToSummary(): void {
    this.findProblems();
    this.review.set('');
  }

  /** Corrects all entries of the open list. For children without a guardian, it opens a message to these children. */
  protected async resolveAll(): Promise<void> {
    const kind = this.review();
    // The keys are collected before the question is asked, so the number in the question matches
    // the entries that are corrected afterwards.
    const unresolvedKeys = this.rows()
      .map(({ key }) => key)
      .filter((key) => !this.done().has(key));
    // Writing to the children doesn't give them a guardian, so no row is marked as done here.
    if (kind === 'depWithNoGuardian') {
      const children = this.lists()?.depWithNoGuardian ?? [];
      await this.writeToMembers(children.filter((child) => unresolvedKeys.includes(childKey(child))));
      return;
    }

    const question = this.language.text(`guardianReview.${kind}.allText`, { count: unresolvedKeys.length });
    const isSure = await this.alerts.confirm(`guardianReview.${kind}.all`, question, 'Yes');
    if (!isSure) return;

    this.resolveAllWorking.set(true);
    try {
      // The entries are corrected one after the other, because each correction can change the
      // next. Suppose a guardian has just two roles, both unneeded: at first both rows offer
      // "remove", but once the first role is gone, the second row recommends moving or keeping the
      // role instead.
      for (const unresolvedKey of unresolvedKeys) {
        // The row is looked up again each time, because the previous corrections may have changed its actions. With the
        // old actions, somebody could lose their last role in the club.
        const row = this.rows().find(({ key }) => key === unresolvedKey);
        // If the row has disappeared or has no actions, this entry is skipped and the loop goes
        // on. An action that reports false doesn't stop the loop either; its row just stays
        // unmarked.
        const [recommendedAction] = row?.actions ?? [];
        await recommendedAction?.run();
      }
    } finally {
      this.resolveAllWorking.set(false);
    }
  }

  /** Lets the administrator link a guardian. An adult can't write to a child without a guardian alone. */
  protected async reviewChild(child: Contact): Promise<void> {
    await this.modals.open(
      familyLinks,
      {
        userAccountId: child.userAccountId,
        currentClub: this.currentClub(),
        members: this.members(),
        contactLabels: this.contactLabels(),
      },
      { cssClass: 'modal-fullscreen-center', hasPageStack: true },
    );
    // Continues once the modal is closed. Its result isn't used; whether the child now has a
    // guardian is determined from the current members.
    const { addressBookId } = this.currentClub();
    const members = await this.updateMembers();
    // The result of this check isn't written to `lists`. The child therefore stays in the open
    // list and only gets its mark.
    const { depWithNoGuardian } = reviewGuardians(members, this.contactLabels(), addressBookId);
    const stillHasNoGuardian = depWithNoGuardian.some(
      ({ userAccountId }) => userAccountId === child.userAccountId,
    );
    if (!stillHasNoGuardian) {
      this.done.update((doneKeys) => new Set([...doneKeys, childKey(child)]));
    }
  }

  private async writeToMembers(members: Contact[]): Promise<void> {
    const club = this.currentClub();
    // Only a suggestion for the composer, which the administrator opens with the children as
    // recipients. A club without a title leaves the placeholder empty instead of showing
    // "undefined".
    const suggestedMessage = await this.language.textForMembers(club, 'guardianReview.message', {
      club: club.title ?? '',
    });
    await this.modals.open(broadcastComposer, {
      sendType: 'broadcast',
      showChoice: false,
      isModal: true,
      recipientUserAccounts: members,
      suggestedMessage,
    });
  }

  private findProblems(): void {
    // Once a member has been reloaded, the `members` input is out of date, so it serves only until
    // `latestMembers` has a value.
    const members = this.latestMembers() ?? this.members();
    const { addressBookId } = this.currentClub();
    this.lists.set(reviewGuardians(members, this.contactLabels(), addressBookId));
    // The marks belong to the previous lists. If they were kept, a problem that comes back under
    // the same key would look corrected.
    this.done.set(new Set());
  }

  private readonly latestMembers = signal<Contact[] | undefined>(undefined);
  /**
   * Gives quick access to the current version of a member. The contacts inside `lists` are as old
   * as the last check.
   */
  private readonly membersById = computed(() => {
    const members = this.latestMembers() ?? this.members();
    return new Map(members.map((member) => [member.userAccountId, member]));
  });

  private createMissingRoleRow({ guardian, dependant, contactLabel }: MissingGuardianRole): ProblemRow {
    // Needs all three IDs, because a guardian can be listed for several children and several
    // teams. Guardian 7, child 9 and label 3 give "7 9 3".
    const key = `${guardian.userAccountId} ${dependant.userAccountId} ${contactLabel.contactLabelId}`;
    const addRole = () => this.addGuardianRole(guardian, contactLabel);
    return {
      key,
      cells: [fullName(guardian), this.nameWithAge(dependant), contactLabel.name],
      actions: [{ text: 'guardianReview.add', run: () => this.runAction(key, addRole) }],
    };
  }

  /**
   * Chooses the actions by what the guardian would have left. With several roles, this one can
   * simply be removed. If it is the only one, it can be moved to the child's team, if there is
   * one, or kept.
   */
  private createUnneededRoleRow(unneededRole: UnneededGuardianRole): ProblemRow {
    const { guardian, contactLabel, role, childTeam } = unneededRole;
    const key = `${guardian.userAccountId} ${contactLabel.contactLabelId}`;
    const cells = [fullName(guardian), contactLabel.name];
    const removeRole = () => this.removeRole(guardian, contactLabel, role.addressLabelId);
    if (this.hasSeveralRoles(guardian)) {
      const remove = { text: 'guardianReview.remove', run: () => this.runAction(key, removeRole) };
      return { key, cells, actions: [remove] };
    }

    // Changes nothing and reports success, so the row is marked as done. The decision isn't
    // stored, so the entry can appear again after the next check.
    const keepRole = async () => true;
    const keep = { text: 'guardianReview.keep', run: () => this.runAction(key, keepRole) };
    if (!childTeam) return { key, cells, actions: [keep] };

    const moveToChildTeam = async () => {
      // The new role is added before the old one is removed. Without any role, the guardian would lose access to the
      // club.
      const isAdded = await this.addGuardianRole(guardian, childTeam);
      // If the new role couldn't be added, the old one isn't touched and the row stays open. The
      // row is marked only if both steps succeed.
      return isAdded && removeRole();
    };
    const move = {
      text: 'guardianReview.move',
      values: { team: childTeam.name },
      run: () => this.runAction(key, moveToChildTeam),
    };
    return { key, cells, actions: [move, keep] };
  }

  /** Roles from previous seasons don't count, because they give no access to the club. */
  private hasSeveralRoles(guardian: Contact): boolean {
    // Prefers the reloaded member, because the `guardian` in the row may still have roles that
    // were removed meanwhile. If the member isn't in the list, the older version is used.
    const { addressLabels } = this.membersById().get(guardian.userAccountId) ?? guardian;
    const currentLabelIds = this.contactLabels().map(({ contactLabelId }) => contactLabelId);
    const currentRoles = addressLabels.filter(
      (role) => isLive(role) && currentLabelIds.includes(role.contactLabelId),
    );
    // At least one role has to remain after a removal: with 2 current roles one can go, with 1 it
    // can't.
    return currentRoles.length > 1;
  }

  private createChildRow(child: Contact): ProblemRow {
    const labels = labelsById(this.contactLabels());
    // A role whose label isn't among `contactLabels` yields an empty array, which `flatMap` drops,
    // so no gap appears between the team names.
    const teamNames = child.addressLabels
      .filter(isLive)
      .flatMap(({ contactLabelId }) => labels.get(contactLabelId)?.name ?? []);
    return {
      key: childKey(child),
      cells: [this.nameWithAge(child), teamNames.join(', ')],
      actions: [{ text: 'guardianReview.review', run: () => this.reviewChild(child) }],
    };
  }

  private nameWithAge(member: Contact): string {
    const age = ageOf(member.dob);
    // Without a known age, only the name is shown; otherwise the result looks like "Ann Lee (9)".
    return age === 'Unknown' ? fullName(member) : `${fullName(member)} (${age})`;
  }

  /** Does the action of a row, which shows a spinner meanwhile. The row is marked as done if the action succeeds. */
  private async runAction(rowKey: string, action: () => Promise<boolean>): Promise<void> {
    // The row is marked as working before the action starts and released before the result is
    // evaluated. If the action reports false, the row isn't marked as done and can be tried again.
    this.working.update((workingKeys) => new Set([...workingKeys, rowKey]));
    const isDone = await action();
    this.working.update((workingKeys) => new Set([...workingKeys].filter((key) => key !== rowKey)));
    if (isDone) {
      this.done.update((doneKeys) => new Set([...doneKeys, rowKey]));
    }
  }

  private async addGuardianRole(
    { userAccountId }: Contact,
    { contactLabelId }: ContactLabel,
  ): Promise<boolean> {
    const clubRoles = await this.roles.getRoles();
    // The role is recognised by its exact name and by being neither a player nor a manager role.
    // If the club has no such role, a message appears and nothing is added.
    const guardianRole = clubRoles.find(
      ({ name, isPlayer, isManager }) => name === 'Guardian' && !isPlayer && !isManager,
    );
    if (!guardianRole) {
      void this.toasts.presentToast('guardianReview.noRole');
      return false;
    }

    const { clubRoleId } = guardianRole;
    const sendNotifications = false;
    const isAdded = await this.roles.addLabel(
      userAccountId,
      contactLabelId,
      clubRoleId,
      {},
      sendNotifications,
    );
    if (!isAdded) return false;

    // The member is reloaded before success is reported, so the next entry in `resolveAll` already
    // sees the new role.
    await this.reloadMember(userAccountId);
    return true;
  }

  private async removeRole(
    { userAccountId }: Contact,
    { contactLabelId }: ContactLabel,
    addressLabelId: number,
  ): Promise<boolean> {
    const isRemoved = await this.roles.unLabelUser(userAccountId, contactLabelId, addressLabelId);
    if (!isRemoved) return false;

    // Needed before the next correction: `hasSeveralRoles` would otherwise still count the removed
    // role and could offer to remove the last one.
    await this.reloadMember(userAccountId);
    return true;
  }

  private async reloadMember(userAccountId: number): Promise<void> {
    // This has to come first, because `updateMembers` only reads the members that the app already
    // has and would otherwise return the old roles.
    await this.addressBook.reloadContact(userAccountId);
    await this.updateMembers();
  }

  /** Uses the latest version of the members that the app has. */
  private async updateMembers(): Promise<Contact[]> {
    const withoutRequest = true;
    // Waits for the first value that isn't undefined, so `latestMembers` isn't overwritten with a
    // list that is still loading.
    const members = await firstDefinedValue(this.centre.getMembers(withoutRequest));
    this.latestMembers.set(members);
    return members;
  }
}
