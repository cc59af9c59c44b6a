import { inject, Injectable } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ToastService } from '@app/platform/data/toast.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import type { ContactAddress } from '@common/wire/contacts';
import type { RegistrationOption } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import type { Reply } from '@common/wire/wire';
import { isMedical } from './registration-questions';

/** Several screens that ask within this time share an answer. */
const SHARED = 3000;

/** The questions that a club asks its members, and their answers. These are never kept on the device. */
@Injectable({ providedIn: 'root' })
export class ClubRegistrationOptionsService {
  private readonly book = inject(AddressBookService);
  private readonly bsms = inject(SocketSubjectCacheService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  /** With the answers of a member, or without any. False after a failure, which the person is told of. */
  async getClubRegistrationOptions(
    { dravoVoucherId }: ClubRecord,
    force = false,
    targetUserAccountId = -1,
  ): Promise<RegistrationOption[] | false> {
    const fields = { dravoVoucherId, sensitive: true as const, targetUserAccountId };
    const key = `${dravoVoucherId}_${targetUserAccountId}`;
    try {
      const answer = await this.bsms.request('clubRegistrationOptions', fields, key, force ? 0 : SHARED);
      return answer.registrationOptions;
    } catch (error) {
      return this.failed(error, 'socketErrors.registationOptions');
    }
  }

  /** What all members answered to a question, or with -1 to all of a type. False after a failure. */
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

  /** Saves the answer that a question carries. False when it could not, which the person is told. */
  async saveRegAnswer(registrationOption: RegistrationOption): Promise<RegistrationOption | false> {
    try {
      const saved = await this.wss.request('answerRegistrationOption', { registrationOption });
      return saved.registrationOption;
    } catch (error) {
      return this.failed(error, 'socketErrors.errorSavingAnswer');
    }
  }

  /** Marks the member when an answer tells something medical. The mark stays. */
  async checkAndUpdateMedical(question: RegistrationOption): Promise<boolean> {
    if (!isMedical(question)) return true;
    return this.mark(question, 'hasMedicalData', true);
  }

  /** Brings a yes or no into the member's record. */
  async checkAndUpdateUserPref(question: RegistrationOption, field: 'photoPermission'): Promise<boolean> {
    const { value } = question;
    return !value || this.mark(question, field, !!value.booleanValue);
  }

  private async mark(
    { value }: RegistrationOption,
    field: 'hasMedicalData' | 'photoPermission',
    is: boolean,
  ): Promise<boolean> {
    const address: ContactAddress | undefined = this.book.getContactSync(value?.userAccountId ?? 0)?.address;
    if (!value || !address || !!address[field] === is) return true;
    const saved = await this.book.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: value.userAccountId,
      updateFields: { address: { [field]: is } },
    });
    return !!saved;
  }

  private failed(error: unknown, text: string): false {
    if (!(error instanceof RequestError)) throw error;
    if (error.reason !== 'signedOut') void this.toasts.presentToast(text);
    return false;
  }
}
