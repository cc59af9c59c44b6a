import { inject, Injectable, signal } from '@angular/core';
import type { ToastPlace } from '@app/session/data/club-records.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRecord, RegistrationSettings } from '@common/wire/session';

const defaultSettings = {
  registrationCompulsory: false,
  newMembersInactive: false,
  genderOrSex: 'gender',
  use2022Forms: false,
  postcodeRequired: false,
  waitingRoom: true,
  waitingRoomNewDependentsSkip: true,
};
export type SettingName = keyof typeof defaultSettings;
type Settings = Record<SettingName, unknown>;

/** Reads and changes a club's settings for registration. */
@Injectable({ providedIn: 'root' })
export class RegistrationSettingsService {
  private readonly account = inject(UserAccountService);

  /** Changes that are shown but not saved yet, by club. */
  private readonly unsavedSettings = signal<Readonly<Record<string, Partial<Settings>>>>({});

  settingsOf({ club, registrationSettings }: ClubRecord): Settings {
    const known = Object.entries(registrationSettings ?? {}).filter(
      ([, value]) => value !== undefined && value !== null,
    );
    return { ...defaultSettings, ...Object.fromEntries(known), ...this.unsavedSettings()[club] };
  }

  saveSetting(club: string, name: SettingName, value: unknown, told?: ToastPlace): Promise<boolean> {
    const show = (shown: Partial<Settings>) =>
      this.unsavedSettings.update((all) => ({ ...all, [club]: shown }));
    show({ ...this.unsavedSettings()[club], [name]: value });
    return this.sendSetting(club, name, value, told).finally(() => {
      const { [name]: latest, ...others } = this.unsavedSettings()[club] ?? {};
      // If the setting was changed again in the meantime, the newer change is still being saved.
      if (latest === value) {
        show(others);
      }
    });
  }

  private async sendSetting(
    club: string,
    name: SettingName,
    value: unknown,
    told?: ToastPlace,
  ): Promise<boolean> {
    const change = ({ registrationSettings: before }: ClubRecord) =>
      before?.[name] === value
        ? undefined
        : { registrationSettings: { ...before, [name]: value } as RegistrationSettings };
    return !!(await this.account.editClub(club, change, told));
  }
}
