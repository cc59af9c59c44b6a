import { inject, Injectable } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { registerPlugin } from '@capacitor/core';
import { rewardsUserId } from './rewards.service';

interface RewardsPlugin {
  getUserId(options: { suite: string }): Promise<{ userId: string | null }>;
  setUserId(options: { suite: string; userId: string }): Promise<{ userId: string }>;
  openAccessibilitySettings(): Promise<void>;
}

const suite = 'group.com.corvane.brivel.share';

/**
 * Stores the member's id on the phone for the browser extension that finds vouchers in online shops. With this id, the
 * member's purchases raise money for the right club.
 */
@Injectable({ providedIn: 'root' })
export class RewardsUserIdService {
  private readonly attributes = inject(UserAttributesService);
  private readonly plugin = inject(PlatformService).isNative
    ? registerPlugin<RewardsPlugin>('BrivelRewards')
    : undefined;

  readonly getCvId = rewardsUserId;

  /** Returns the stored id. It is empty if there is none, and always in a browser. */
  async getKindredUserId(): Promise<string> {
    return (await this.plugin?.getUserId({ suite }))?.userId ?? '';
  }

  async setKindredUserId(userAccountId: number, dravoVoucherId: number): Promise<string> {
    const userId = this.getCvId(userAccountId, dravoVoucherId);
    return (await this.plugin?.setUserId({ suite, userId }))?.userId ?? '';
  }

  async isCvId(userAccountId: number, dravoVoucherId: number): Promise<boolean> {
    return (await this.getKindredUserId()) === this.getCvId(userAccountId, dravoVoucherId);
  }

  /** Stores the member's id if the phone has none yet. An existing id stays, even if it is another member's. */
  async checkRewardsUserId(userAccountId: number, dravoVoucherId: number): Promise<void> {
    try {
      if (!(await this.getKindredUserId())) {
        await this.setKindredUserId(userAccountId, dravoVoucherId);
      }
    } catch (error) {
      console.warn(error);
    }
  }

  /** Tells the server if purchases on this phone count for another member. */
  async checkRewardsUserAttribute(userAccountId: number, dravoVoucherId: number): Promise<void> {
    try {
      const kept = await this.getKindredUserId();
      if (!kept || kept.split('--')[0] === String(userAccountId)) return;
      await this.setKindredUserIdAttribute(userAccountId, dravoVoucherId, kept);
    } catch (error) {
      console.warn(error);
    }
  }

  async setKindredUserIdAttribute(
    userAccountId: number,
    dravoVoucherId: number,
    value: string,
  ): Promise<void> {
    const now = Date.now();
    const saved = await this.attributes.record({
      attributeId: -1,
      userAccountId,
      dravoVoucherId,
      value,
      created: now,
      edited: now,
      name: 'BRIVEL_KINDRED_USER',
    });
    console.info('setAttribute', 'got', !!saved);
  }

  async openAccessibilitySettings(): Promise<void> {
    await this.plugin?.openAccessibilitySettings();
  }
}
