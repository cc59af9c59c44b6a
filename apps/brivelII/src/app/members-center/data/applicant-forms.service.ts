import { inject, Injectable, isDevMode } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { fullName, guardianIdsOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type { RegistrationOption } from '@common/wire/registration';
import { isDeletedQuestion } from './form-questions';
import { RegistrationLinksService } from './registration-links.service';
import { signers } from './signed-forms.service';

/** Whether the declarations in a form are signed. People can also send the form without signing them. */
export type FormState = 'signed' | 'open';
/**
 * The state of each applicant's form. If there are none, it is the reason: the club doesn't use the form, or it has no
 * questions, or no declarations.
 */
export type ApplicantForms = ReadonlyMap<number, FormState> | 'unwanted' | 'noQuestions' | 'noDeclarations';

/** Checks the registration forms of people who wait to be accepted, and reminds them. */
@Injectable({ providedIn: 'root' })
export class ApplicantFormsService {
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly clipboard = inject(ClipboardService);
  private readonly language = inject(LanguageService);
  private readonly links = inject(RegistrationLinksService);
  private readonly registration = inject(ClubRegistrationOptionsService);

  /** Returns undefined if the request fails. */
  async check(): Promise<ApplicantForms | undefined> {
    const club = this.addressBook.currentClub;
    if (club.editedRegistrationOptions === 0) return 'unwanted';

    const questions = await this.registration.getClubRegistrationOptions(club, true);
    if (!questions) return undefined;

    const live = questions.filter((question) => !isDeletedQuestion(question) && question.clubOption?.isLive);
    if (!live.length) return 'noQuestions';
    if (!live.some(isDeclaration)) return 'noDeclarations';

    const answers = await this.registration.clubRegistrationOptionAnswers(-1, 'DECLARATION');
    if (!answers) return undefined;

    const values = answers.registrationOptionValues ?? [];
    const signed = signers(values);
    return new Map(values.map(({ userAccountId: id }) => [id, signed.has(id) ? 'signed' : 'open']));
  }

  /** Asks whether to remind the applicant of the form, or to write them an email. Returns "email" for the latter. */
  async whatToSend(applicant: Contact): Promise<'email' | undefined> {
    const way = await this.alerts.ask(
      'waitingRoom.contact',
      'waitingRoom.contactMsg',
      {
        cancel: 'Cancel',
        chase: 'waitingRoom.chaseForm',
        email: 'waitingRoom.emailApplicant',
        test: isDevMode() && location.hostname === 'localhost' ? 'Test link' : undefined,
      },
      { backdropDismiss: false },
    );
    if (way === 'chase') {
      await this.chaseRegForm(applicant);
    }
    if (way === 'test') {
      await this.copyLink(applicant);
    }
    return way === 'email' ? way : undefined;
  }

  /** Reminds an applicant of the form by email. If they have a guardian, the email goes to the guardian. */
  private async chaseRegForm(applicant: Contact): Promise<void> {
    const ids = guardianIdsOf(applicant, applicant.addressBookId);
    const guardians = ids.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
    const guardian = guardians.find(({ email }) => email) ?? guardians[0];
    const name = applicant.firstName;
    const message = this.language.text(guardian ? 'waitingRoom.chaseGuardian' : 'waitingRoom.chaseNow', {
      name,
    });
    const way = await this.alerts.ask('registrationLink.chase.title', message, {
      cancel: 'Cancel',
      preview: 'paymentDueLink.previewEmail',
      send: 'waitingRoom.sendNow',
    });
    if (way === 'preview') {
      await this.links.preview();
    }
    if (way === 'send') {
      await this.links.emailAll([guardian ?? applicant]);
    }
  }

  private async copyLink(applicant: Contact): Promise<void> {
    const link = await this.links.linkFor(applicant.userAccountId);
    if (link) {
      await this.clipboard.write({ string: link }, fullName(applicant));
    }
  }
}

const isDeclaration = ({ type, tag }: RegistrationOption) =>
  type === 'DECLARATION' && !tag?.includes('Privacy');
