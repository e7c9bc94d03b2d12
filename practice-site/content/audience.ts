/* The students who fill the history lecture, so that one course has more than a page of people. */

const firstNames = `Aisha Ben Carmen Daniel Elif Finn Grace Hamza Ingrid Jakub Keiko Liam Marta
  Nikhil Olga Pablo Rosa Samuel Thandi Umar Vera William Ximena Yusuf Zoe Anders Bianca Connor
  Deepa`.split(/\s+/)

/**
 * Each name makes one student, so the length of this list sets the size of the audience. Splitting
 * at any white space lets the names run over several lines.
 */
const lastNames = `Abbott Bergström Campbell Dubois Eze Fischer García Hughes Ivanov Jensen Kowalski
  Lombardi Mensah Nakamura O'Brien Petrov Quinn Rahman Silva Turner Usman Varga Walsh Yilmaz Zhang
  Adeyemi Brennan Castillo Doyle Farouk Gill Alvarez Armstrong Baker Banerjee Bianchi Byrne Carter
  Chowdhury Clarke Costa Davies Demir Dimitrov Edwards Eriksen Evans Ferreira Fitzgerald Fletcher
  Foster Gallagher Gomez Gupta Hansen Harper Hassan Horvat Iqbal Ito Jackson Jovanović Kaplan Kaur
  Kelly Kim Koch Larsen Laurent Lewis Lopez MacLeod Malik Martin Meyer Moreau Morgan Murphy Mwangi
  Nguyen Nielsen Novák Okafor Olsen Owens Palmer Papadakis Park Patel Pereira Popescu Reid Reyes
  Roberts Romano Rossi Santos Schmidt Shah Sharma Singh Sokolov Stewart Sullivan Tanaka Thomas
  Torres Vasquez Virtanen Wagner Ward Webb Wójcik Wright Yamamoto Young`.split(/\s+/)

/**
 * Oakfield is listed twice, so two in five students live there.
 */
const homes = [
  { city: 'Oakfield', country: 'GB' },
  { city: 'Leeds', country: 'GB' },
  { city: 'Cork', country: 'IE' },
  { city: 'Oakfield', country: 'GB' },
  { city: 'Bristol', country: 'GB' },
]

/**
 * Steps of 11 through the 29 first names use each of them once before any repeats, and neighbours
 * don't follow the alphabet. Index 3 takes name 33 % 29 = 4 and becomes Elif Dubois, id 104, from
 * Oakfield.
 */
export const audience = lastNames.map((lastName, index) => ({
  id: 101 + index,
  name: `${firstNames[(index * 11) % firstNames.length]} ${lastName}`,
  ...homes[index % homes.length],
}))
