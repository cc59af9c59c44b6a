import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import type { ContactLabel } from '@common/wire/contacts';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import type { LeagueFilter } from './fitness-league';

interface Choice<Value> {
  text: string;
  value: Value;
}

/** Asks whom a league ranks, and which of somebody's leagues is meant. */
@Injectable({ providedIn: 'root' })
export class LeagueChoicesService {
  private readonly language = inject(LanguageService);
  private readonly sheets = inject(ActionSheetController);

  /** Undefined when nothing was chosen. */
  filter(current: LeagueFilter): Promise<LeagueFilter | undefined> {
    const text = (key: string) => this.language.text(`strivo.filter.${key}`);
    const choices = (['', 'playersOnly', 'nonPlayers'] as const).map((value) => ({
      text: text(value || 'all'),
      value,
    }));
    return this.ask(text('title'), choices, current);
  }

  async team(teams: readonly ContactLabel[], current?: ContactLabel): Promise<ContactLabel | undefined> {
    const choices = teams.map(({ contactLabelId, name }) => ({ text: name, value: contactLabelId }));
    const title = this.language.text('strivo.selectTeam');
    const chosen = await this.ask(title, choices, current?.contactLabelId);
    return teams.find(({ contactLabelId }) => contactLabelId === chosen);
  }

  private async ask<Value>(
    header: string,
    choices: readonly Choice<Value>[],
    current?: Value,
  ): Promise<Value | undefined> {
    const sheet = await this.sheets.create({
      header,
      buttons: [
        ...choices.map(({ text, value }) => ({
          text,
          role: value === current ? 'selected' : undefined,
          data: { value },
        })),
        { text: this.language.text('Cancel'), role: 'cancel' },
      ],
    });
    await sheet.present();
    const { data } = await sheet.onDidDismiss<{ value: Value }>();
    return data?.value;
  }
}
