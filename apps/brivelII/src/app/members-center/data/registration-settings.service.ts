import { inject, Injectable, signal } from '@angular/core';
import type { Told } from '@app/session/data/club-records.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord, RegistrationSettings } from '@common/wire/session';

const defaults = {
  registrationCompulsory: false,
  newMembersInactive: false,
  genderOrSex: 'gender',
  use2022Forms: false,
  postcodeRequired: false,
  waitingRoom: true,
  waitingRoomNewDependentsSkip: true,
};
export type SettingName = keyof typeof defaults;
type Settings = Record<SettingName, unknown>;

/** What a club decides about how people join it. */
@Injectable({ providedIn: 'root' })
export class RegistrationSettingsService {
  private readonly account = inject(UserAccountService);

  /** Shown before the server has them. */
  private readonly pending = signal<Partial<Settings>>({});
  private last: Promise<unknown> = Promise.resolve();

  settingsOf({ registrationSettings }: ClubRecord): Settings {
    const known = Object.entries(registrationSettings ?? {}).filter(
      ([, value]) => value !== undefined && value !== null,
    );
    return { ...defaults, ...Object.fromEntries(known), ...this.pending() };
  }

  /** One after another: all settings are sent each time, so each change needs the one before. */
  save(club: string, name: SettingName, value: unknown, told?: Told): Promise<boolean> {
    const shown = { ...this.pending(), [name]: value };
    this.pending.set(shown);
    const saved = this.last.then(() => this.send(club, name, value, told));
    this.last = saved.catch(() => undefined);
    return saved.finally(() => {
      // A newer change of the same setting is still on its way.
      if (this.pending()[name] !== value) return;
      const others = { ...this.pending() };
      delete others[name];
      this.pending.set(others);
    });
  }

  private async send(club: string, name: SettingName, value: unknown, told?: Told): Promise<boolean> {
    const latest = await this.account.getLatestDravoVoucher(club);
    if (!latest) return false;
    const before = latest.registrationSettings;
    if (before?.[name] === value) return true;
    const registrationSettings = { ...before, [name]: value } as RegistrationSettings;
    return typeof (await this.account.updateClubWS({ registrationSettings }, club, told)) !== 'string';
  }
}
