/*
 * Gives members in the current table view a full birth year where theirs is too short. A plain
 * check on the birthday text selects them first, then they are saved one by one through the
 * address book while progress is shown. The century comes from `expandBirthYear`. A toast at the
 * end reports how many saves succeeded.
 */
import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { birthdayOrEmpty } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { expandBirthYear } from './birthday';
import type { MembersTableService } from './members-table.service';

/** Corrects birthdays with a two-digit year, such as "3/4/07". */
@Service()
export class BirthYearsService {
  private readonly addressBook = inject(AddressBookService);
  private readonly language = inject(LanguageService);
  private readonly progress = inject(ProgressService);
  private readonly toasts = inject(ToastService);

  async fixDobs(table: MembersTableService): Promise<void> {
    const membersToFix = (table.viewMembers() ?? []).filter(hasTwoDigitBirthYear);
    // Rises only after a save that returned a result, so the toast can show fewer members than
    // were selected, or 0.
    let count = 0;
    await this.progress.runWithProgress('membersCenter.fixing', membersToFix, async (member) => {
      const isSaved = await this.saveFourDigitBirthYear(member);
      if (isSaved) {
        count++;
      }
    });
    await this.toasts.presentToast(this.language.text('membersCenter.fixed', { count }));
  }

  private async saveFourDigitBirthYear({ address, userAccountId, dob }: Contact): Promise<boolean> {
    const savedMembers = await this.addressBook.updateProfileFields({
      addressId: address.addressId,
      addressBookId: address.addressBookId,
      targetUserAccountId: userAccountId,
      updateFields: { dob: expandBirthYear(dob ?? '') },
    });
    return !!savedMembers;
  }
}

export function hasTwoDigitBirthYear({ dob }: Pick<Contact, 'dob'>): boolean {
  const [, , year = ''] = birthdayOrEmpty(dob).split('/');
  // `Number('')` is 0, so without the check for blank text a birthday such as "2007", which has no
  // third part, would be selected.
  return year.trim() !== '' && Number(year) < 100;
}
