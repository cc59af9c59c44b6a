import type { SearchEntry } from '@app/area-search';

export default [
  {
    name: 'contacts',
    title: 'tabs.contacts',
    icon: 'people-outline',
    opens: { appPath: '/app/contacts' },
    needs: ['isManager'],
    words: `
      address book, members, people, list of players, phone number of a parent, find a member,
      parents’ numbers, emergency contact, member list, players list, find somebody, phone list,
      contact details, telephone numbers, emergency number, number of a player,
      miembros, socios, agenda, lista de jugadores, teléfono de un padre, contacto de emergencia,
      lista de miembros, buscar a alguien, números de teléfono, datos de contacto
    `,
  },
  {
    name: 'whoRunsClub',
    title: 'contacts.admins',
    icon: 'ribbon-outline',
    opens: { appPath: '/app/contacts/contactAdmins' },
    words: `
      overcharged, charged too much, bill is too high, me han cobrado de más,
      treasurer, secretary, chairman, president, committee, administrators, who is in charge,
      who can help me, contact the club, ask the club, wrong bill, wrong invoice, complaint, offer help,
      volunteer, question about my payment, responsible person, contact person, chair, chairwoman,
      club president, club office, management, board members, head of the club, who is responsible,
      help from the club, bill is wrong, invoice is wrong, complain, talk to the treasurer,
      email the treasurer, I want to help, offer my help, whom to ask,
      tesorero, secretario, presidente, directiva, administradores, quién manda, contactar con el club,
      factura equivocada, queja, ofrecer ayuda, voluntario, persona de contacto, responsable del club,
      oficina, presidencia, la factura está mal, quiero ayudar, a quién pregunto,
      hablar con el tesorero, escribir al tesorero
    `,
  },
  {
    name: 'addMember',
    title: 'adminMenu.addMembers',
    icon: 'person-add-outline',
    opens: { funcName: 'addContact' },
    needs: ['isManager'],
    askInstead: 'administrator',
    words: `
      new member, new player, invite somebody, add a player, add a coach, bring in members,
      register somebody, sign up a child, enlist, invite people, invite members, invite coaches,
      send invitation, new coach, get people into the app, add people, add new kid, recruit members,
      miembro nuevo, jugador nuevo, invitar a alguien, añadir un jugador, añadir un entrenador,
      dar de alta, apuntar a alguien, invitar gente, invitar miembros, invitar entrenadores,
      enviar invitación, meter gente
    `,
  },
  {
    name: 'joinLink',
    icon: 'share-social-outline',
    opens: { funcName: 'shareClub' },
    needs: ['canManageMembers'],
    askInstead: 'administrator',
    words: `
      invitation link, join code, qr code to join, poster, how can people join, sign-up link,
      invite a friend, my friend wants to join, registration link, recruit, link for new members, how can new players join, share club link,
      let people join, link for a flyer,
      enlace de invitación, código para apuntarse, cómo se apunta la gente, cartel,
      invitar a un amigo, mi amiga quiere apuntarse, enlace de inscripción, enlace para nuevos, compartir enlace, que se apunte la gente
    `,
  },
] satisfies SearchEntry[];
