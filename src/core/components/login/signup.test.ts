/*
 * Checks that toSignupRequest cleans a filled-in form and drops what the site does not accept.
 */
import { expect, test } from 'vitest'
import { emptyValues, toSignupRequest } from './signup'

/**
 * The form asks for a middle name here, yet the expected request has none, nor email2.
 */
const settings = { namefields: ['firstname', 'middlename', 'lastname'] }
const good = {
  ...emptyValues(),
  username: ' MayaL ',
  password: ' secret ',
  email: ' Maya@school.example ',
  email2: 'Maya@school.example',
  firstname: 'Maya <b>L.</b>',
  middlename: 'Ann',
  lastname: 'Lindqvist',
}

test('the site is sent clean values, and only what it takes', () => {
  expect(toSignupRequest(good, settings, [])).toEqual({
    username: 'mayal',
    password: ' secret ',
    firstname: 'Maya L.',
    lastname: 'Lindqvist',
    email: 'Maya@school.example',
    city: '',
    customprofilefields: [],
  })
})
