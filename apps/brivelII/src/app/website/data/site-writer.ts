import { inject, Service } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SaveJsonService } from '@app/shared/data/files/save-json.service';
import type { ClubRecord } from '@common/wire/session';
import { firstValueFrom } from 'rxjs';

/** Saves the files of a club's website on behalf of the signed-in person. */
@Service()
export class SiteWriter {
  private readonly account = inject(UserAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly saveJson = inject(SaveJsonService);
  private readonly rights = inject(RightsService);

  /** Whether the person can edit the whole website. */
  canEditSite({ addressBookId }: Pick<ClubRecord, 'addressBookId'>): boolean {
    const currentClub = this.account.clubService.getCurrentClub();
    const isCurrentClub = currentClub.addressBookId === addressBookId;
    return isCurrentClub && this.rights.rights().canEditWebsite && !this.account.isAutomatedBrowser;
  }

  /**
   * True while an automated browser renders the website for visitors. Nothing may be changed then, and no questions are
   * shown.
   */
  get isRenderingSite(): boolean {
    return this.account.isAutomatedBrowser;
  }

  /**
   * Saves a file. Returns false if this fails. If the previous content is given as `before`, other people's changes are
   * kept.
   */
  async writeFile(
    { addressBookId }: Pick<ClubRecord, 'addressBookId'>,
    fileName: string,
    contents: unknown,
    before?: unknown,
  ): Promise<boolean> {
    const { userAccountId, address } = this.account.getCurrentUser();
    const isMember = address?.addressBookId === addressBookId;
    if (!isMember) return false;
    try {
      const saving = this.saveJson.save(userAccountId, addressBookId, contents, fileName, before);
      const reply = await firstValueFrom(saving);
      return reply.trim() !== 'error';
    } catch (error) {
      console.warn(`${fileName} was not written`, error);
      return false;
    }
  }

  /** The name of a backup, such as "sponsors-saved2024-05-03T14-03-59+0100.json" */
  backupFileName(name: string): string {
    const time = this.dates.toFormat(Date.now(), "yyyy-MM-dd'T'HH-mm-ssZZZ");
    return `${name}-saved${time}.json`;
  }
}
