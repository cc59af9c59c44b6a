import type { Language } from '@app/platform/data/language.service';
import type { ClubRecord } from '@common/wire/session';

const spanishSpeaking = 'AR BO CL CO CR CU DO EC ES GQ GT HN MX NI PA PE PR PY SV UY VE'.split(' ');

/** A club's website speaks the language of the club's country, whoever writes and publishes it. */
export function languageOf({ countryCode }: Pick<ClubRecord, 'countryCode'>): Language {
  return spanishSpeaking.includes(countryCode?.toUpperCase()) ? 'es' : 'en';
}
