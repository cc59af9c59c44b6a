import { inject, Service, signal } from '@angular/core';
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
@Service()
export class RegistrationSettingsService {
  private readonly account = inject(UserAccountService);

  /** Changes that are shown but not saved yet, by club. */
  private readonly unsavedSettings = signal<Readonly<Record<string, Partial<Settings>>>>({});

  /** A club's settings, with defaults for those that it has never changed. */
  settingsOf({ club, registrationSettings }: ClubRecord): Settings {
    const storedSettings = Object.entries(registrationSettings ?? {}).filter(
      ([, value]) => value !== undefined && value !== null,
    );
    return {
      ...defaultSettings,
      ...Object.fromEntries(storedSettings),
      ...this.unsavedSettings()[club],
    };
  }

  /** Shows a changed setting immediately, and saves it. `errorPlace` says where an error is shown. */
  saveSetting(club: string, name: SettingName, value: unknown, errorPlace?: ToastPlace): Promise<boolean> {
    const setUnsaved = (settings: Partial<Settings>) =>
      this.unsavedSettings.update((settingsByClub) => ({ ...settingsByClub, [club]: settings }));
    setUnsaved({ ...this.unsavedSettings()[club], [name]: value });
    return this.sendSetting(club, name, value, errorPlace).finally(() => {
      const { [name]: unsavedValue, ...otherSettings } = this.unsavedSettings()[club] ?? {};
      // If the setting was changed again in the meantime, the newer change is still being saved.
      if (unsavedValue === value) {
        setUnsaved(otherSettings);
      }
    });
  }

  private async sendSetting(
    club: string,
    name: SettingName,
    value: unknown,
    errorPlace?: ToastPlace,
  ): Promise<boolean> {
    const createChange = ({ registrationSettings }: ClubRecord) => {
      const isUnchanged = registrationSettings?.[name] === value;
      if (isUnchanged) return undefined;
      return { registrationSettings: { ...registrationSettings, [name]: value } as RegistrationSettings };
    };
    const savedClub = await this.account.editClub(club, createChange, errorPlace);
    return !!savedClub;
  }
}
