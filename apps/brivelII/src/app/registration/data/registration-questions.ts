import { inject } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { isTemplateClub } from '@common/registration-options';
import { allowsPhotos, hasMedicalInfo } from '@common/registration-questions';
import { HOUR_MS } from '@common/time';
import type { ContactAddress } from '@common/wire/contacts';
import type {
  ClubRegistrationOption,
  RegistrationAgeGroup,
  RegistrationMethods,
  RegistrationOption,
} from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { Reply } from '@common/wire/wire';

/** Pages that request the questions within this time get the same answer, in milliseconds. */
const SHARED = 3000;
/** How long answers that were loaded in advance are used before they are loaded again. */
const AT_HAND = HOUR_MS;

/** Requests that switch a question on or off, for the club or for all clubs. */
type Switch = 'clubRegistrationOptionLive' | 'registrationOptionLive';
type Deletion = 'deleteClubRegistrationOption' | 'deleteRegistrationOption';

/** Loads and changes a club's questions and the answers to them. Use it through `ClubRegistrationOptionsService`. */
export abstract class RegistrationQuestions {
  protected readonly addressBook = inject(AddressBookService);
  private readonly bsms = inject(SocketSubjectCacheService);
  protected readonly clubs = inject(ClubService);
  protected readonly toasts = inject(ToastService);
  protected readonly wss = inject(WebsocketService);
  /**
   * The answers of members, for times without a connection. They are kept only in memory, because they can contain
   * medical data.
   */
  private readonly held =
    this.clubs.createClubState<Map<number, { questions: RegistrationOption[]; since: number }>>();

  /**
   * Loads the questions, with the answers of a member if there is an id. If this fails, it shows the error and returns
   * false.
   */
  async getClubRegistrationOptions(
    club: ClubRecord,
    force = false,
    targetUserAccountId = -1,
  ): Promise<RegistrationOption[] | false> {
    try {
      return await this.ask(club, targetUserAccountId, force);
    } catch (error) {
      return this.failed(error, 'socketErrors.registationOptions');
    }
  }

  /** A member's answers as they were last loaded since the app was opened. */
  heldAnswers(userAccountId: number): RegistrationOption[] | undefined {
    return this.held.value?.get(userAccountId)?.questions;
  }

  /** Loads the answers of several members in advance, for managers who will be somewhere without a connection. */
  async keepAtHand(userAccountIds: readonly number[]): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const edited = club.editedRegistrationOptions ?? -1;
    if (edited < 1) return;
    for (const id of userAccountIds) {
      const { since = 0 } = this.held.value?.get(id) ?? {};
      if (since > Math.max(edited, Date.now() - AT_HAND)) continue;
      try {
        await this.ask(club, id);
      } catch (error) {
        if (!(error instanceof RequestError)) throw error;
        // The reader may not see the answers of this member, but perhaps those of the others.
        if (error.reason !== 'refused') return;
      }
      if (this.clubs.getCurrentClub().club !== club.club) return;
    }
  }

  private async ask(
    club: ClubRecord,
    targetUserAccountId: number,
    force = false,
  ): Promise<RegistrationOption[]> {
    const { dravoVoucherId } = club;
    const fields = { dravoVoucherId, sensitive: true as const, targetUserAccountId };
    const key = `${dravoVoucherId}_${targetUserAccountId}`;
    const answer = await this.bsms.request('clubRegistrationOptions', fields, key, force ? 0 : SHARED);
    const options = answer.registrationOptions;
    // Clubs without their own questions get Brivel's suggestions, but only those that are switched on.
    const questions = isTemplateClub(club)
      ? options
      : options.filter(({ clubOption, isLive }) => clubOption || isLive);
    if (targetUserAccountId > 0 && this.clubs.getCurrentClub().club === club.club) {
      const held = this.held.value ?? new Map<number, { questions: RegistrationOption[]; since: number }>();
      held.set(targetUserAccountId, { questions, since: Date.now() });
      if (!this.held.value) {
        this.held.next(held);
      }
    }
    return questions;
  }

  /** The questions that Brivel suggests to all clubs. */
  async getBrivelOptions(force = false): Promise<RegistrationOption[] | false> {
    const fields = { dravoVoucherId: -1, sensitive: true as const, targetUserAccountId: -1 };
    try {
      const answer = await this.bsms.request(
        'clubRegistrationOptions',
        fields,
        'product',
        force ? 0 : SHARED,
      );
      return answer.registrationOptions;
    } catch (error) {
      return this.failed(error, 'socketErrors.registationOptions');
    }
  }

  /** Saves a question. Like all changes in this class, it returns false if it fails, and shows the reason. */
  async saveRegistrationOption(registrationOption: RegistrationOption): Promise<RegistrationOption | false> {
    try {
      const saved = await this.wss.request('saveRegistrationOption', { registrationOption });
      return saved.registrationOption;
    } catch (error) {
      return this.failed(error, 'socketErrors.errorSavingRegOption');
    }
  }

  /** Adds one of Brivel's suggested questions to those of the club. */
  async linkRegistrationOption(
    registrationOptionId: number,
    required: boolean,
    ageGroup: RegistrationAgeGroup,
  ): Promise<RegistrationOption | false> {
    const wish = { registrationOptionId, required, ageGroup };
    const answer = await toastOnError(this.toasts, this.wss.request('linkRegistrationOption', wish));
    return answer && answer.registrationOption;
  }

  /**
   * Switches a question on or off. Returns the club's settings for it, or undefined for one of Brivel's suggestions.
   */
  async toggleLive<M extends Switch>(
    method: M,
    fields: RegistrationMethods[M]['request'],
    toasts: Pick<ToastService, 'presentToast'> = this.toasts,
  ): Promise<ClubRegistrationOption | undefined | false> {
    const answer = await toastOnError(toasts, this.wss.request<Switch>(method, fields));
    return answer && answer.clubRegistrationOption;
  }

  /** Moves a question. Returns all questions of the club in their new order. */
  async reorder(
    clubOption: RegistrationMethods['reorderClubRegistrationOption']['request']['clubOption'],
  ): Promise<RegistrationOption[] | false> {
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('reorderClubRegistrationOption', { clubOption }),
    );
    return answer && answer.registrationOptions;
  }

  async doDelete(method: Deletion, clubRegistrationOptionId: number): Promise<boolean> {
    const wish = { clubRegistrationOptionId, isDeleted: true } as const;
    return !!(await toastOnError(this.toasts, this.wss.request<Deletion>(method, wish)));
  }

  /** Makes an inactive member active again. */
  async activate(targetUserAccountId: number): Promise<boolean> {
    const wish = { targetUserAccountId, active: true, notifyAll: true };
    return !!(await toastOnError(this.toasts, this.wss.request('activateUser', wish)));
  }

  /** The answers of all members to a question, or with -1 to all questions of a type. Returns false if this fails. */
  async clubRegistrationOptionAnswers(
    clubRegistrationOptionId = -1,
    type: string,
    clubSeasonId = -1,
  ): Promise<Reply<'clubRegistrationOptionAnswers'> | false> {
    try {
      const wish = { clubRegistrationOptionId, type, clubSeasonId };
      return await this.wss.request('clubRegistrationOptionAnswers', wish);
    } catch (error) {
      return this.failed(error, 'socketErrors.registationOptions');
    }
  }

  /** Saves the answer in `registrationOption.value`. If this fails, it shows an error and returns false. */
  async saveRegAnswer(
    registrationOption: RegistrationOption,
    isUnchanged = false,
    { club }: Pick<ClubRecord, 'club'> = this.clubs.getCurrentClub(),
  ): Promise<RegistrationOption | false> {
    const id = `refused-${registrationOption.registrationOptionId}-${registrationOption.value?.userAccountId}`;
    // The error of an earlier attempt has to go, because its button "Try again" would send the older answer.
    void this.toasts.dismiss(id);
    try {
      const saved = await this.wss.request(
        'answerRegistrationOption',
        { registrationOption, isUnchanged },
        club ? { club } : {},
      );
      const { dravoVoucherId, value } = registrationOption;
      // Marks the cached questions as outdated, because they lack this answer.
      this.bsms.getSubject('clubRegistrationOptions', `${dravoVoucherId}_${value?.userAccountId}`).lastStart =
        0;
      const { kept } = saved.registrationOption;
      const isOther =
        value?.textValue === undefined
          ? !!kept?.booleanValue !== !!value?.booleanValue
          : kept?.textValue !== value.textValue;
      if (kept && isOther && !isUnchanged) {
        void this.toasts.presentToast('regForms.kept');
      }
      return saved.registrationOption;
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (error.reason === 'signedOut') return false;
      // The error is a toast with a button, because the person may have opened another page or club in the meantime.
      const go = () => this.saveRegAnswer(registrationOption, isUnchanged, { club });
      void this.toasts.presentToast('socketErrors.errorSavingAnswer', registrationOption.title, {
        text: 'Try again',
        action: go,
        id,
      });
      return false;
    }
  }

  /** If the answer contains medical information, marks the member accordingly. The mark is never removed. */
  async checkAndUpdateMedical(question: RegistrationOption): Promise<boolean> {
    if (!hasMedicalInfo(question)) return true;
    return this.mark(question, 'hasMedicalData', true);
  }

  /** Copies the answer to a question about photos to the member's own data. */
  async checkAndUpdateUserPref(question: RegistrationOption, field: 'photoPermission'): Promise<boolean> {
    const allowed = allowsPhotos(question, question.value);
    return allowed === undefined || this.mark(question, field, allowed);
  }

  private async mark(
    { value }: RegistrationOption,
    field: 'hasMedicalData' | 'photoPermission',
    is: boolean,
  ): Promise<boolean> {
    const address: ContactAddress | undefined = this.addressBook.getContactSync(
      value?.userAccountId ?? 0,
    )?.address;
    if (!value || !address || !!address[field] === is) return true;
    const saved = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: value.userAccountId,
      updateFields: { address: { [field]: is } },
    });
    return !!saved;
  }

  protected failed(error: unknown, text: string): false {
    if (!(error instanceof RequestError)) throw error;
    if (isWorthReporting(error)) {
      void this.toasts.presentToast(text);
    }
    return false;
  }
}
