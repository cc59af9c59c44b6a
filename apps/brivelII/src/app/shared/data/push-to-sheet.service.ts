import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { withoutCredentials } from '@app/platform/data/urls';
import { App } from '@capacitor/app';
import { Capacitor } from '@capacitor/core';
import { Environment } from '@common/environment';

interface SheetReport {
  spreadsheetId: string;
  /** The cells of the new row, left to right. */
  cellData: (string | number)[];
}

/** Tells the product's makers, in a row of a spreadsheet, of what is worth a look and nobody's message. */
@Injectable({ providedIn: 'root' })
export class PushToSheetService {
  private readonly router = inject(Router);

  /** The row also says when, and by which version of the app. Nobody hears when it gets lost. */
  async pushToSheet({ spreadsheetId, cellData }: SheetReport): Promise<void> {
    if (!cellData.length) return;
    const version = Capacitor.isNativePlatform() ? (await App.getInfo()).version : 'web';
    const report: SheetReport = {
      spreadsheetId,
      cellData: [new Date().toISOString(), version, ...cellData],
    };
    fetch(`${Environment.webHost}/brivel/PushToSheet.do`, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(report),
    }).catch(() => undefined);
  }

  /** A club's teams and groups stand under one another in a ring. */
  clubStructureError(user: string, club: string): void {
    const cellData = [
      user || 'No user',
      club || 'No club',
      withoutCredentials(this.router.url),
      navigator.userAgent,
    ];
    void this.pushToSheet({ spreadsheetId: Environment.sheets.BrivelClubStructureError, cellData });
  }
}
