/*
 * Shows a member with their guardians and dependants, joined by curved lines, and lets the person
 * open a relative or add, edit and remove links. Both groups are computed from the relations on
 * the member's record, so they follow when the member list changes. The lines are measured on the
 * rendered page and drawn again when a group or the size of the family element changes. Adding and
 * editing share one form, while removing a link first checks whether the guardian would drop out
 * of the club.
 */
import {
  afterRenderEffect,
  Component,
  computed,
  DestroyRef,
  type ElementRef,
  inject,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { FamilyLinksService } from '@app/member/data/family-links.service';
import { PaymentCenterService } from '@app/payments/invoices/data/payment-center.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import {
  fullName,
  isDeletedMember,
  isInCurrentSeason,
  isLive,
  labelsById,
  relativeIds,
} from '@common/members';
import { isOfficer } from '@common/rights';
import type { Contact, ContactLabel, UserRelation } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { familyLinkOptions, familyRelationEditor } from '../members-center.screens';

type Side = 'guardian' | 'dependant';

interface FamilyLink {
  id: string;
  /** Whether the relative is the member's guardian or dependant. */
  side: Side;
  relative: Contact;
  relation: UserRelation;
}

/** The line that shows a link, with its path in an SVG. */
interface FamilyLine {
  id: string;
  path: string;
  link: FamilyLink;
}

/** Shows a member between their guardians and dependants, and edits these links. */
@Component({
  selector: 'app-family-links',
  imports: [ionic, ModalHeadComponent, TranslatePipe, UserImageComponent],
  templateUrl: './family-links.page.html',
  styleUrl: './family-links.page.css',
})
export class FamilyLinksComponent extends ModalScreen<void> {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly families = inject(FamilyLinksService);
  private readonly modals = inject(ModalService);
  protected readonly roles = inject(RoleNamesService);
  /**
   * Null if the component isn't inside an `ion-nav`. `openRelative` then does nothing.
   */
  private readonly stack = inject(IonNav, { optional: true });

  readonly userAccountId = input.required<number>();
  readonly currentClub = input.required<ClubRecord>();
  readonly members = input.required<Contact[]>();
  readonly contactLabels = input.required<ContactLabel[]>();

  /** All members with the latest changes. */
  private readonly latestMembers = toSignal(inject(PaymentCenterService).getMembers(true));
  /** On a phone, only the address book is loaded. */
  private readonly contacts = toSignal(inject(AddressBookService).viewAddressBook);
  /**
   * `toSignal` gives undefined until its source has emitted, so the members that were passed in
   * are used until one of the lists arrives.
   */
  private readonly allMembers = computed(() => this.latestMembers() ?? this.contacts() ?? this.members());
  private readonly membersById = computed(
    () => new Map(this.allMembers().map((member) => [member.userAccountId, member])),
  );
  /** The members who can be linked. */
  private readonly candidates = computed(() => {
    // The input decides who can be chosen, but the records come from the latest list, so that the
    // form doesn't work with outdated contacts.
    const ids = new Set(this.members().map(({ userAccountId }) => userAccountId));
    return this.allMembers().filter(({ userAccountId }) => ids.has(userAccountId));
  });
  protected readonly contact = computed(() => this.membersById().get(this.userAccountId()));
  protected readonly guardians = computed(() => this.familyLinksOn('guardian'));
  protected readonly dependants = computed(() => this.familyLinksOn('dependant'));

  private readonly family = viewChild<ElementRef<HTMLElement>>('family');
  private readonly memberCard = viewChild<ElementRef<HTMLElement>>('own');
  protected readonly lines = signal<FamilyLine[]>([]);

  constructor() {
    super();
    // A resize moves the cards without changing a signal, so the effect below wouldn't notice it.
    const resizes = new ResizeObserver(() => this.drawLines());
    afterRenderEffect(() => {
      // Both groups are read here only so that the effect depends on them. `drawLines` may return
      // before it reads them itself.
      this.guardians();
      this.dependants();
      const element = this.family()?.nativeElement;
      if (element) {
        resizes.observe(element);
      }
      this.drawLines();
    });
    // Angular doesn't manage the observer, so it has to be stopped by hand.
    inject(DestroyRef).onDestroy(() => resizes.disconnect());
  }

  protected async openRelative({ userAccountId }: Contact): Promise<void> {
    // Opens another instance of this component with the relative in the middle. Going back leads
    // to the previous member.
    await this.stack?.push(FamilyLinksComponent, {
      userAccountId,
      currentClub: this.currentClub(),
      members: this.members(),
      contactLabels: this.contactLabels(),
    });
  }

  /** Links the member with another guardian or dependant. */
  protected async connect(side: Side): Promise<void> {
    const member = this.contact();
    // The member takes the side opposite to the one that is added: for a new guardian, the member
    // is the dependant. The form then asks for the other person.
    if (side === 'guardian') {
      await this.editNewRelation({ dependant: member, relationship: { guardian: true } });
    } else {
      await this.editNewRelation({ guardian: member, relationship: {} });
    }
  }

  /** Opens the menu of a link, and does what the person has chosen there. */
  protected async lineClicked(event: Event, link: FamilyLink): Promise<void> {
    const member = this.contact();
    const choice = await this.modals.open(familyLinkOptions, {}, { openedBy: event });
    if (!choice || !member) return;

    // Saving and removing need to know who is the guardian and who is the dependant. In the group
    // of dependants, the member is the guardian.
    const isGuardianLink = link.side === 'guardian';
    const guardian = isGuardianLink ? link.relative : member;
    const dependant = isGuardianLink ? member : link.relative;
    if (choice === 'remove') {
      await this.removeLink(guardian, dependant);
    } else {
      await this.editNewRelation({ dependant, guardian, relationship: link.relation });
    }
  }

  /** Opens the form for a family link. If the guardian or the dependant is missing, the person chooses them in the form. */
  private async editNewRelation({
    dependant,
    guardian,
    relationship,
  }: {
    dependant?: Contact | undefined;
    guardian?: Contact | undefined;
    relationship: Partial<UserRelation>;
  }): Promise<void> {
    const inputs = { dependant, guardian, relationship, members: this.candidates() };
    const link = await this.modals.open(familyRelationEditor, inputs, { cssClass: 'editRelationship' });
    if (link) {
      await this.families.saveLink(link);
    }
  }

  private async removeLink(guardian: Contact, dependant: Contact): Promise<void> {
    // A guardian who would drop out of the club needs two confirmations, first for losing access
    // and then for the link itself. Declining either one leaves the link as it is.
    const losesAccess = !this.staysInClubWithout(guardian, dependant);
    if (losesAccess) {
      const isSure = await this.alerts.confirm(
        'familyLinks.noGroups',
        'familyLinks.noGroupsText',
        'contactsImport.continue',
      );
      if (!isSure) return;
    }

    const names = { guardian: fullName(guardian), dependant: fullName(dependant) };
    const question = this.language.text('familyLinks.removeText', names);
    // Only guardians who stay get this extra sentence. Otherwise it is empty, and `trim` removes
    // the space that is left at the end.
    const staysInGroups = losesAccess ? '' : this.language.text('familyLinks.staysInGroups', names);
    const text = `${question} ${staysInGroups}`.trim();
    const isSure = await this.alerts.confirm('familyLinks.removeTitle', text, 'Yes', 'No');
    if (isSure) {
      await this.families.removeLink(guardian.userAccountId, dependant.userAccountId);
    }
  }

  /**
   * Whether the guardian stays in the club if this link is removed. Guardians without another child, a team or an
   * office don't.
   */
  private staysInClubWithout(guardian: Contact, dependant: Contact): boolean {
    // Labels of other seasons are left out, so a role on an earlier team doesn't keep the guardian
    // in the club.
    const currentLabels = labelsById(this.contactLabels().filter(isInCurrentSeason));
    // Guardians are only on a team for their child, so this doesn't keep them in the club.
    const isOnTeam = guardian.addressLabels.some(
      (role) => isLive(role) && role.clubRole.name !== 'Guardian' && currentLabels.has(role.contactLabelId),
    );
    const dependantIds = relativeIds(guardian.dependants, this.currentClub().addressBookId);
    // With the dependants 5 and 8, removing the link to 5 leaves 8, so the guardian stays unless 8
    // is deleted.
    const hasOtherDependant = dependantIds.some((id) => {
      const member = this.membersById().get(id);
      // A dependant who isn't in the loaded list doesn't count as deleted, so they still keep the
      // guardian in the club.
      const isDeleted = !!member && isDeletedMember(member);
      return id !== dependant.userAccountId && !isDeleted;
    });
    return isOnTeam || hasOtherDependant || isOfficer(guardian);
  }

  private familyLinksOn(side: Side): FamilyLink[] {
    const member = this.contact();
    const { addressBookId } = this.currentClub();
    const relations = side === 'guardian' ? member?.guardians : member?.dependants;
    return relativeIds(relations, addressBookId).flatMap((id) => {
      const relative = this.membersById().get(id);
      // Relations are stored by address book and then by the relative's id, so links in another
      // club aren't shown here.
      const relation = relations?.[addressBookId]?.[id];
      if (!relative || !relation || isDeletedMember(relative)) return [];
      // The id is also used to find the button in the page, for example `g_12` or `d_12`. The
      // letter is needed because a CSS selector for an id can't start with a plain digit, and it
      // keeps the two sides apart.
      return { id: `${side[0]}_${id}`, side, relative, relation };
    });
  }

  /** Draws a line from each relative to the member's card. */
  private drawLines(): void {
    const family = this.family()?.nativeElement;
    const memberCard = this.memberCard()?.nativeElement;
    // A width of 0 means that the element isn't laid out, for example while its page is hidden.
    // Positions can't be measured then, so the previous lines stay.
    if (!family || !memberCard || !family.clientWidth) return;

    const links = [...this.guardians(), ...this.dependants()];
    const lines = links.flatMap((link) => {
      const linkButton = family.querySelector(`#${link.id}`);
      // If the button isn't in the page, its line is left out until a later call finds it.
      if (!linkButton) return [];
      return { id: link.id, link, path: createLinePath(link.side, linkButton, memberCard, family) };
    });
    // The effect in the constructor reads `lines` through this check, so it runs again after they
    // are set. Without the comparison, each run would set a new array and start the next one.
    if (!areSameLines(lines, this.lines())) {
      this.lines.set(lines);
    }
  }
}

function areSameLines(lines: readonly FamilyLine[], previousLines: readonly FamilyLine[]): boolean {
  const isUnchanged = ({ path, link }: FamilyLine, index: number) => {
    const previousLine = previousLines[index];
    // Links are compared by identity. If a group was computed again, the lines are replaced even
    // where the paths are equal, so that they don't keep an outdated relation.
    return path === previousLine?.path && link === previousLine.link;
  };
  // The length matters too: if only the last relative is gone, all remaining lines are still
  // unchanged.
  return lines.length === previousLines.length && lines.every(isUnchanged);
}

/** The path of a curved line from the button of a link to the member's card, for an SVG that covers `container`. */
function createLinePath(side: Side, linkButton: Element, memberCard: Element, container: Element): string {
  const button = linkButton.getBoundingClientRect();
  const card = memberCard.getBoundingClientRect();
  const { left, top } = container.getBoundingClientRect();
  // Guardians are above the member, and dependants below.
  const isAbove = side === 'guardian';
  // The rectangles are measured from the viewport, so the container's corner is subtracted to get
  // positions within the SVG. A button at 120 with a width of 80, in a container at 20, gives 120
  // + 40 - 20 = 140.
  const startX = button.left + button.width / 2 - left;
  const startY = (isAbove ? button.bottom : button.top) - top;
  const endX = card.left + card.width / 2 - left;
  const endY = (isAbove ? card.top : card.bottom) - top;
  // Both control points lie at half the height, straight above or below their end of the line, so
  // the curve starts and ends vertically. From 140, 100 to 200, 180 the path is M140 100C140 140
  // 200 140 200 180.
  const middleY = (startY + endY) / 2;
  return `M${startX} ${startY}C${startX} ${middleY} ${endX} ${middleY} ${endX} ${endY}`;
}
