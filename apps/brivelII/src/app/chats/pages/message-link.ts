import { computed, inject, linkedSignal, signal, type Signal } from '@angular/core';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { LanguageService } from '@app/platform/data/language.service';
import { toWebUrl } from '@app/platform/data/urls';
import { UserAccountService } from '@app/session/data/user-account.service';
import { internalLink } from '@app/shared/data/app-links';
import type { ContactLabel } from '@common/wire/contacts';
import { type LinkTarget, linkTargets, notificationLink } from '../data/link-targets';

interface MessageLinkOptions {
  /** True if the message asks for money. Then it links to the payments, unless the sender chooses something else. */
  isAboutMoney: Signal<boolean>;
  /** The web address that is entered when the page opens. */
  suggestedLink: Signal<string | undefined>;
}

/** The link at the end of a message to many people, which the sender can choose. */
export class MessageLink {
  private readonly account = inject(UserAccountService);
  private readonly language = inject(LanguageService);
  private readonly teams = inject(ChooseTeamService);

  readonly items = linkTargets;
  private readonly defaultLinkType = computed(() =>
    this.options.isAboutMoney() ? 'payments' : 'webAddress',
  );
  readonly selectedLink = linkedSignal<string, LinkTarget>({
    source: this.defaultLinkType,
    computation: (defaultLinkType, previous) => previous?.value ?? findLinkTarget(defaultLinkType),
  });
  readonly webAddress = linkedSignal(() => this.options.suggestedLink() ?? '');
  readonly teamToJoin = signal<ContactLabel | undefined>(undefined);
  readonly invitesToTeam = computed(() => this.selectedLink().value === 'joinTeam');

  readonly isInvalidWebAddress = computed(() => !!this.webAddress().trim() && !toWebUrl(this.webAddress()));
  readonly isComplete = computed(() => {
    const isTeamMissing = this.invitesToTeam() && !this.teamToJoin();
    return !isTeamMissing && !this.isInvalidWebAddress();
  });

  /** The complete web address, if the sender has chosen to link to a website and has entered one. */
  readonly webUrl = computed(() => {
    const isWebsite = this.selectedLink().value === 'webAddress';
    return isWebsite ? toWebUrl(this.webAddress()) : undefined;
  });
  /** The link as markup, or undefined if there is none. */
  readonly markup = computed(() => {
    const { value: linkType, ourUrl } = this.selectedLink();
    if (linkType === 'webAddress') return this.webUrl();

    const linkText = (values = {}) => this.language.text(`sendNotifications.linkText.${linkType}`, values);
    if (!this.invitesToTeam()) return internalLink(ourUrl, linkText());

    const team = this.teamToJoin();
    if (!team) return undefined;
    return internalLink(`join:team:${team.contactLabelId}`, linkText({ name: team.name }));
  });
  /** The page that opens when somebody taps the notification. */
  readonly notificationTarget = computed(() =>
    notificationLink(this.selectedLink(), this.teamToJoin()?.contactLabelId),
  );

  constructor(private readonly options: MessageLinkOptions) {}

  async selectTeamToJoin(): Promise<void> {
    const teams = await this.teams.chooseTeam(this.account.getCurrentUser(), 'push', { allSections: true });
    const [chosenTeam] = teams ?? [];
    if (chosenTeam) {
      this.teamToJoin.set(chosenTeam);
    }
  }

  reset(): void {
    this.selectedLink.set(findLinkTarget(this.defaultLinkType()));
    this.webAddress.set('');
    this.teamToJoin.set(undefined);
  }
}

const findLinkTarget = (linkType: string) =>
  linkTargets.find(({ value }) => value === linkType) ?? (linkTargets[0] as LinkTarget);
