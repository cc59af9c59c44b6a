import { inject, Service } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { registerPlugin } from '@capacitor/core';
import { rewardsUserId } from './rewards.service';

interface RewardsPlugin {
  getUserId(options: { suite: string }): Promise<{ userId: string | null }>;
  setUserId(options: { suite: string; userId: string }): Promise<{ userId: string }>;
  openAccessibilitySettings(): Promise<void>;
}

/** The storage that the app shares with the browser extension. */
const SHARED_STORAGE = 'group.com.corvane.brivel.share';

/**
 * Stores the member's id on the phone for the browser extension that finds vouchers in online shops. With this id, the
 * member's purchases raise money for the right club.
 */
@Service()
export class RewardsUserIdService {
  private readonly attributes = inject(UserAttributesService);
  private readonly plugin = inject(PlatformService).isNative
    ? registerPlugin<RewardsPlugin>('BrivelRewards')
    : undefined;

  readonly getCvId = rewardsUserId;

  /** Returns the stored id. It is empty if there is none, and always in a browser. */
  async getKindredUserId(): Promise<string> {
    const storedId = await this.plugin?.getUserId({ suite: SHARED_STORAGE });
    return storedId?.userId ?? '';
  }

  /** Stores the member's id on the phone and returns it. In a browser, it returns an empty text. */
  async setKindredUserId(userAccountId: number, dravoVoucherId: number): Promise<string> {
    const newId = rewardsUserId(userAccountId, dravoVoucherId);
    const storedId = await this.plugin?.setUserId({ suite: SHARED_STORAGE, userId: newId });
    return storedId?.userId ?? '';
  }

  /** Whether purchases on this phone raise money for this member and club. */
  async isCvId(userAccountId: number, dravoVoucherId: number): Promise<boolean> {
    const storedId = await this.getKindredUserId();
    return storedId === rewardsUserId(userAccountId, dravoVoucherId);
  }

  /** Stores the member's id if the phone has none yet. An existing id stays, even if it is another member's. */
  async checkRewardsUserId(userAccountId: number, dravoVoucherId: number): Promise<void> {
    try {
      const storedId = await this.getKindredUserId();
      if (!storedId) {
        await this.setKindredUserId(userAccountId, dravoVoucherId);
      }
    } catch (error) {
      console.warn(error);
    }
  }

  /** Tells the server if purchases on this phone count for another member. */
  async checkRewardsUserAttribute(userAccountId: number, dravoVoucherId: number): Promise<void> {
    try {
      const storedId = await this.getKindredUserId();
      const [storedMemberId] = storedId.split('--');
      const isOtherMember = !!storedId && storedMemberId !== String(userAccountId);
      if (isOtherMember) {
        await this.setKindredUserIdAttribute(userAccountId, dravoVoucherId, storedId);
      }
    } catch (error) {
      console.warn(error);
    }
  }

  /** Tells the server which id this phone has stored. */
  async setKindredUserIdAttribute(
    userAccountId: number,
    dravoVoucherId: number,
    storedId: string,
  ): Promise<void> {
    const now = Date.now();
    const savedAttribute = await this.attributes.record({
      attributeId: -1,
      userAccountId,
      dravoVoucherId,
      name: 'BRIVEL_KINDRED_USER',
      value: storedId,
      created: now,
      edited: now,
    });
    console.info('setAttribute', 'got', !!savedAttribute);
  }

  async openAccessibilitySettings(): Promise<void> {
    await this.plugin?.openAccessibilitySettings();
  }
}
