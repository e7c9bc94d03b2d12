import type { Fault } from '../../practice-site/http/faults.ts'

const page = '<!DOCTYPE html><html><body><h1>We will be back soon</h1></body></html>'

/** What proxies, firewalls and load balancers answer in place of a site. */
export const gatewayAnswers: Fault[] = [
  { status: 200, body: { message: 'Endpoint request timed out' } },
  { status: 200, body: { error: 'x', request_id: 'a1' } },
  { status: 200, body: { success: false, error: 'blocked' } },
  { status: 200, body: { error: 'Bad gateway' } },
  { status: 200, body: { request_id: 'a1' } },
  { status: 200, page },
  { status: 200, page: '' },
  { status: 502, page },
  { status: 504, body: { message: 'Endpoint request timed out' } },
]

/** The errors of a site whose database is down, or too busy to answer each time. */
export const databaseFaults = {
  connecting: { errorcode: 'dbconnectionfailed', message: 'Error: Database connection failed' },
  reading: { errorcode: 'dmlreadexception', message: 'Error reading from database' },
}

/** The site's reasons for refusing a file, which say nothing about the text that it belongs to. */
export const fileRefusals: NonNullable<Fault['refuse']>[] = [
  { errorcode: 'userquotalimit', message: 'You have reached your file quota limit.' },
  { errorcode: 'upload_error_ini_size', message: 'The file is larger than this site allows.' },
  { errorcode: 'invalidfiletype', message: 'This site does not accept files of this type.' },
]
