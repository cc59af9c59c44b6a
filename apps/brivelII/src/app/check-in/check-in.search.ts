/*
 * Lists what the area search can find about visitor check-in: one entry for the tool itself and
 * three help entries for a shared tablet, checking out and checking in by hand. All entries name
 * the same tool, and `isHelp` sets the help entries apart from the first, which has a title and an
 * `askInstead` role.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * The words are phrases that people might type, in English and Spanish, separated by commas. Line
 * breaks fall between phrases, so a new line has to end with a comma unless it is the last.
 * `satisfies` at the end checks the entries against `SearchEntry` while keeping their own narrower
 * types for whoever imports them.
 */
export default [
  {
    name: 'checkIn',
    title: 'clubTools.tools.kestro',
    icon: 'qr-code-outline',
    tool: 'kestro',
    askInstead: 'administrator',
    words: `
      visitors, who was there on the 12th, check in at the gate, poster with a code,
      sign for the entrance, visitor list, contact tracing,
      who is at the ground, visitor log, register visitors, who entered, entrance, gate,
      qr code at the door, attendance of visitors, who was here two weeks ago, check in people,
      guest list, access control,
      visitantes, quién estuvo el día 12, registro en la entrada, cartel con código,
      lista de visitantes, quién está en el campo, registrar visitantes, entrada, control de acceso,
      quién vino hace dos semanas, código en la puerta,
      who visited the ground, people at the ground last week, who was in the clubhouse, visitors sign in,
      quién ha estado en el campo, firmar la entrada,
      sign-in sheet, who was here, check in, hoja de entrada, control de entrada,
      who was at the club yesterday
    `,
  },
  {
    name: 'checkInTablet',
    icon: 'qr-code-outline',
    tool: 'kestro',
    isHelp: true,
    words: `
      tablet at the entrance, tablet at the gate, check in on a tablet, ipad, shared device, visitors type their name,
      tableta en la entrada, registro con tableta, dispositivo compartido
    `,
  },
  {
    name: 'checkInLeft',
    icon: 'log-out-outline',
    tool: 'kestro',
    isHelp: true,
    words: `
      who is still in the building, who is still here, who has left, check out a visitor, visitors check out,
      sign out a visitor, is anybody still inside, evacuation list, fire drill, fire alarm,
      quién sigue dentro, quién queda en el edificio, quién se ha ido, registrar la salida, lista de evacuación,
      simulacro de incendio
    `,
  },
  {
    name: 'checkInByHand',
    icon: 'person-outline',
    tool: 'kestro',
    isHelp: true,
    words: `
      visitor without a phone, check in by name, no smartphone,
      person without a phone, no mobile, old person without phone, enter a visitor by hand,
      visitante sin móvil, registrar por el nombre, sin teléfono, persona sin teléfono, apuntar a mano
    `,
  },
] satisfies SearchEntry[];
