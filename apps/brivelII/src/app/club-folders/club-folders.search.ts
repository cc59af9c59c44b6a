/*
 * Links words that people may type in a search to the place in the app that deals with them. An
 * entry opens either a named function or an app path, and several entries can share one target:
 * the documents, end dates and club lists entries all open `clubDocuments` but answer different
 * questions. The first entry decides with a function who gets it, while the others name the
 * required right in `needs` and are flagged with `isHelp`. The words mix English and Spanish in
 * one string, so a new topic needs phrases in both languages to be found by both groups.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * `satisfies` checks the entries against `SearchEntry` at compile time, so a misspelled property
 * fails the build, yet the array keeps its own inferred type. The `words` are template literals,
 * so their line breaks and indentation are part of the strings, and a comma is what ends a phrase,
 * even at the end of a line. A phrase may belong to more than one entry: “background check” is
 * listed for both `documents` and `endDates`, so removing it from one leaves it in the other.
 */
export default [
  {
    name: 'documents',
    title: 'search.documents',
    icon: 'folder-outline',
    opens: { funcName: 'clubDocuments' },
    // A club without `clientSettings` or `customise` gives undefined, which `!!` turns into false,
    // so the right of the person then decides. For example, with `clubDocuments` unset a member
    // without `clubAdmin` gets false, but an administrator gets true and can still reach the
    // documents. Once the setting is on, the rights no longer matter here.
    isAvailable: ({ club, rights }) => !!club.clientSettings?.customise?.clubDocuments || rights.clubAdmin,
    words: `
      change who can see a folder, delete a folder, restore a deleted document,
      cambiar quién ve una carpeta, recuperar un documento,
      find old documents, delete a document, letterhead, buscar documentos antiguos, papel con membrete,
      bylaws,
      code of conduct, team handbook,
      background check,
      files, folders, drills, rules of the club, policy, constitution, minutes of the meeting,
      upload a document, folder only for coaches, lock a folder, shared drive, pdf, policies,
      private folder, folder for trainers, safeguarding policy, session plans, club rules, store files,
      committee papers, insurance, insurance certificate, DBS check, criminal record check,
      seguro, póliza, certificado de delitos sexuales, antecedentes penales,
      archivos, carpetas, ejercicios, normas, estatutos, actas, subir un documento,
      carpeta solo para entrenadores, políticas, carpeta privada, carpeta para entrenadores, reglamento,
      guardar archivos,
      upload papers, minutes, subir papeles, acta de la reunión,
      folder for the board, agenda for the meeting, where are last year’s minutes, share the rules,
      send the rules to new parents, health and safety, risk assessment, contract with the council,
      template for a letter, club handbook, price list as a file, dónde guardo las actas,
      normas para los padres, contrato con el ayuntamiento, plantilla, manual del club, orden del día,
      documents, rules, bylaws, forms, upload file, folder, treasurer’s report, report for the meeting,
      contract, handbook, documentos, carpeta, subir archivo, informe del tesorero, contrato,
      plan de seguridad, compartir un word, protocolo,
      reglas del club
    `,
  },
  {
    name: 'memberPapers',
    icon: 'id-card-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['clubAdmin'],
    isHelp: true,
    words: `
      certificate of membership, member needs a letter for school, confirmation for an employer,
      print certificates for the children, transfer a member to another club, player pass, player licence,
      registration with the federation, insurance number, transfer papers,
      certificado de socio, certificado para el colegio, justificante para el trabajo, traspaso a otro club,
      ficha federativa, licencias federativas, número del seguro
    `,
  },
  {
    name: 'endDates',
    icon: 'alarm-outline',
    opens: { funcName: 'clubDocuments' },
    needs: ['clubAdmin'],
    isHelp: true,
    words: `
      police check, background check, criminal record check, medical certificate, who has no certificate,
      certificate expires, coaching licence expires, renew a licence, contract ends, sponsor contract ends,
      insurance runs out, parking permit, permit for an event, remind me of a date,
      certificado de delitos sexuales, certificado médico caducado, licencia de entrenador,
      renovar una licencia, fin de contrato, permiso del ayuntamiento, vencimiento del seguro
    `,
  },
  {
    name: 'clubLists',
    icon: 'key-outline',
    opens: { funcName: 'clubDocuments' },
    needs: ['clubAdmin'],
    isHelp: true,
    words: `
      is the bar open, está abierto el bar, collect the keys,
      new lock, wifi password, who borrowed the tent, return the tent, changing room code, use the kitchen,
      cambiar la cerradura, contraseña del wifi, quién tiene la carpa, código del vestuario, horario del local,
      who has which locker, alquilar el local del club,
      who has a key, give somebody a key, get a key back, lost key, door code, alarm code, assign a locker,
      who has the equipment, lend equipment, return equipment, broken equipment, inventory,
      who booked the hall, book the hall, double booking, cancel a booking, rent out the clubhouse,
      book the meeting room, book the club van, opening hours,
      quién tiene la llave, llave del pabellón, código de la puerta, taquilla, material prestado, inventario,
      reservar la pista, reservar sala de reuniones, alquilar el local, furgoneta del club
    `,
  },
  {
    name: 'generalMeeting',
    icon: 'clipboard-outline',
    opens: { funcName: 'addEvent' },
    needs: ['clubAdmin'],
    isHelp: true,
    words: `
      elect a new board, delegar el voto, elegir nueva junta,
      prepare the general meeting, hold an election, stand for the board, candidate, nominate somebody,
      who can vote, vote by proxy, secret ballot, quorum, item on the agenda, submit a motion,
      write the minutes, approve the minutes, who comes to the general meeting,
      preparar la asamblea, elecciones a la junta, candidato, voto secreto, quórum, orden del día,
      acta de la asamblea, presentar una moción
    `,
  },
] satisfies SearchEntry[];
