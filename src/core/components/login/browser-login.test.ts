import { md5 } from 'js-md5'
import { expect, test } from 'vitest'
import { checkAnswer, makePassport, type LaunchData } from './browser-login'

const launch: LaunchData = {
  siteurl: 'https://school.example',
  passport: makePassport(),
  statename: 'site.mod_forum',
  stateparams: { courseid: 2 },
}
const sign = (siteUrl: string, passport = launch.passport) => md5(siteUrl + passport)

test('a callback is valid only with the signature for this login', () => {
  const { statename, stateparams } = launch
  const target = { statename, stateparams }
  expect(checkAnswer(`${sign('https://school.example')}:::t1:::p1`, launch)).toEqual({
    ...target,
    siteurl: 'https://school.example',
    token: 't1',
    privateToken: 'p1',
  })
  expect(checkAnswer(`${sign('http://school.example')}:::t1`, launch)).toMatchObject({
    siteurl: 'http://school.example',
    privateToken: undefined,
  })
  expect(checkAnswer(`${sign('https://evil.test')}:::t1`, launch)).toBeUndefined()
  expect(checkAnswer(`${sign(launch.siteurl, makePassport())}:::t1`, launch)).toBeUndefined()
  expect(checkAnswer('', launch)).toBeUndefined()
})
