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

  settingsOf({ registrationSettings }: ClubRecord): Settings {
    const known = Object.entries(registrationSettings ?? {}).filter(
      ([, value]) => value !== undefined && value !== null,
    );
    return { ...defaults, ...Object.fromEntries(known), ...this.pending() };
  }

  save(club: string, name: SettingName, value: unknown, told?: Told): Promise<boolean> {
    const shown = { ...this.pending(), [name]: value };
    this.pending.set(shown);
    return this.send(club, name, value, told).finally(() => {
      // A newer change of the same setting is still on its way.
      if (this.pending()[name] !== value) return;
      const others = { ...this.pending() };
      delete others[name];
      this.pending.set(others);
    });
  }

  private async send(club: string, name: SettingName, value: unknown, told?: Told): Promise<boolean> {
    const change = ({ registrationSettings: before }: ClubRecord) =>
      before?.[name] === value
        ? undefined
        : { registrationSettings: { ...before, [name]: value } as RegistrationSettings };
    return !!(await this.account.changeClub(club, change, told));
  }
}
