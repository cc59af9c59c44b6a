import { Environment } from '@common/environment';

/** Opens the app at a team, or the store for who doesn't have it. */
export function teamLink(code: string): string {
  const { host, iosBundle, appStoreId, androidPackage } = Environment.dynamicLinks;
  const target = `${Environment.webHost}/welcome/joinTeam/${encodeURIComponent(code)}`;
  return `${host}?link=${target}&ibi=${iosBundle}&isi=${appStoreId}&apn=${androidPackage}`;
}
