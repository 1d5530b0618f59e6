'use strict';

const assert = require('node:assert');
const { spawn } = require('node:child_process');
const { createHash, generateKeyPairSync } = require('node:crypto');
const { once } = require('node:events');
const fs = require('node:fs');
const http = require('node:http');
const https = require('node:https');
const path = require('node:path');
const test = require('node:test');
const { tls } = require('./servers.js');
const { temporaryDirectory } = require('./support.js');

const secret = 'the-secret-of-secrets';
const token = 'the-token-of-tokens';

// All services that give credentials, a bucket that refuses everybody, and the proxy to them, on one port. Notes what it
// was asked.
async function startServices(t) {
  const seen = [];
  const later = new Date(Date.now() + 3600_000).toISOString();
  const json = (id) => JSON.stringify({ AccessKeyId: id, SecretAccessKey: secret, Token: token, Expiration: later });
  const server = http.createServer(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    const proxied = request.url.startsWith('http://');
    const url = request.url.replace(/^http:\/\/[^/]*/, '');
    seen.push({ url, proxied, headers: request.headers, body });
    const answers = {
      '/container': json('container'),
      '/latest/api/token': 'session',
      '/latest/meta-data/placement/region': 'evil.example/',  // anybody may answer for that service
      '/latest/meta-data/iam/security-credentials/': 'role',
      '/latest/meta-data/iam/security-credentials/role': json('machine'),
      '/': `<X>${[['AssumeRoleWithWebIdentityResult', 'identity'], ['AssumeRoleResult', 'role']].map(([result, id]) => `<${result
      }><Credentials><AccessKeyId>${id}</AccessKeyId><SecretAccessKey>${secret}</SecretAccessKey><SessionToken>${token
      }</SessionToken><Expiration>${later}</Expiration></Credentials></${result}>`).join('')}</X>`,
      '/token': JSON.stringify({ accessToken: 'renewed', expiresIn: 3600, refreshToken: 'next' }),
      '/federation/credentials?role_name=reader&account_id=1': JSON.stringify({
        roleCredentials: { accessKeyId: 'login', secretAccessKey: secret, sessionToken: token, expiration: Date.parse(later) },
      }),
      '/b--z--x-s3/?session': `<CreateSessionResult><Credentials><AccessKeyId>session</AccessKeyId><SecretAccessKey>${secret
      }</SecretAccessKey><SessionToken>${token}</SessionToken><Expiration>${later}</Expiration></Credentials></CreateSessionResult>`,
      '/azure/tenant/oauth2/v2.0/token': JSON.stringify({ access_token: token, expires_in: 3600 }),
      '/google': JSON.stringify({ access_token: token, expires_in: 3600 }),
    };
    response.writeHead(answers[url] ? 200 : 403).end(answers[url] ?? '<Error><Code>No</Code></Error>');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => (server.closeAllConnections(), server.close()));
  return { seen, url: `http://127.0.0.1:${server.address().port}` };
}

// In a process of its own, because the environment is read once.
async function openTable(uri, options, env) {
  const program = `const tamber = require(${JSON.stringify(path.join(__dirname, '..'))});
    tamber.databaseNew(${JSON.stringify(uri)}, ${JSON.stringify(options)})
      .then((database) => tamber.databaseOpenTable.call(database, 't')).catch((error) => console.log(error.stack));`;
  const child = spawn(process.execPath, ['-e', program], { env: { PATH: process.env.PATH, TAMBER_LOG: 'trace', ...env } });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (data) => (output += data));
  await once(child, 'close');
  return output;
}

test('credentials are found where they are, and told to nobody else', async (t) => {
  const { seen, url } = await startServices(t);
  const home = temporaryDirectory(t);
  const file = (name, text) => {
    fs.writeFileSync(path.join(home, name), text);
    return path.join(home, name);
  };
  fs.mkdirSync(path.join(home, '.aws'));
  const config = `[profile program]\ncredential_process = cat "${file('program.json', JSON.stringify({
    Version: 1, AccessKeyId: 'program', SecretAccessKey: secret, SessionToken: token }))}"
    [profile login]\nsso_session = corp\nsso_account_id = 1\nsso_role_name = reader\n[sso-session corp]\nsso_region = r
    [profile role]\nrole_arn = arn:role\nrole_session_name = WebIdentity\nsource_profile = work\n`;
  file('.aws/config', config);
  fs.mkdirSync(path.join(home, '.aws/sso/cache'), { recursive: true });
  const login = file(`.aws/sso/cache/${createHash('sha1').update('corp').digest('hex')}.json`, JSON.stringify({
    accessToken: 'old', expiresAt: '2001-01-01T00:00:00Z', refreshToken: 'first', clientId: 'c', clientSecret: secret }));
  fs.mkdirSync(path.join(home, 'bin'));
  fs.chmodSync(file('bin/az', `#!/bin/sh\necho '{"accessToken": "${token}", "expires_on": 4000000000}'\n`), 0o755);
  const profile = `[other]\naws_access_key_id = wrong\n[work]\naws_access_key_id = profile\naws_secret_access_key=${secret}\n`;
  file('.aws/credentials', profile);
  const { privateKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const pem = privateKey.export({ type: 'pkcs8', format: 'pem' });
  const account = { client_email: 'me', private_key: pem, token_uri: `${url}/google`, gcs_base_url: url };

  const s3 = [['aws_endpoint', url], ['allow_http', 'true'], ['client_max_retries', '0']];
  const azure = [['azure_storage_endpoint', url], ['account_name', 'a'], ['allow_http', 'true']];
  const noMachine = { AWS_EC2_METADATA_DISABLED: 'true' };
  const keys = { AWS_ACCESS_KEY_ID: 'environment', AWS_SECRET_ACCESS_KEY: secret, AWS_SESSION_TOKEN: token, AWS_REGION: 'r' };
  const cases = [
    ['s3://b/x', s3, keys, /Credential=environment\/\d+\/r\/s3/],
    // What belongs to other keys is left alone.
    ['s3://b/x', [...s3, ['access_key_id', 'option'], ['secret_access_key', secret]], keys, /Credential=option\//, undefined],
    ['s3://b/x', s3, { ...noMachine, HOME: home, AWS_PROFILE: 'work' }, /Credential=profile\//, undefined],
    ['s3://b/x', s3, { ...noMachine, HOME: home, AWS_PROFILE: 'program' }, /Credential=program\//],
    ['s3://b/x', [...s3, ['aws_region', 'elsewhere']], {
      ...noMachine, HOME: home, AWS_PROFILE: 'role', AWS_ENDPOINT_URL_STS: url,
    }, /Credential=role\//],
    ['s3://b/x', s3, {
      ...noMachine, HOME: home, AWS_PROFILE: 'login', AWS_ENDPOINT_URL_SSO: url, AWS_ENDPOINT_URL_SSO_OIDC: url,
    }, /Credential=login\//],
    ['s3://b/x', s3, {
      ...noMachine,
      AWS_WEB_IDENTITY_TOKEN_FILE: file('identity', secret),
      AWS_ROLE_ARN: 'arn:role',
      AWS_ENDPOINT_URL_STS: url,
    }, /Credential=identity\//],
    ['s3://b/x', s3, { ...noMachine, AWS_CONTAINER_CREDENTIALS_FULL_URI: `${url}/container` }, /Credential=container\//],
    ['s3://b/x', s3, { AWS_EC2_METADATA_SERVICE_ENDPOINT: url }, /Credential=machine\/\d+\/us-west-2\//],
    ['s3://b--z--x-s3/x', s3, keys, /Credential=session\/\d+\/r\/s3express/, undefined],
    ['az://b/x', azure, {
      AZURE_CLIENT_ID: 'me',
      AZURE_CLIENT_SECRET: secret,
      AZURE_TENANT_ID: 'tenant',
      AZURE_AUTHORITY_HOST: `${url}/azure`,
    }, `Bearer ${token}`],
    ['az://b/x', [...azure, ['use_azure_cli', 'true']], { PATH: `${home}/bin:${process.env.PATH}` }, `Bearer ${token}`],
    ['az://b/x', [...azure, ['sas_token', `?sig=${secret}`]], {}, undefined],
    ['az://b/x', [['endpoint', url], ['use_emulator', 'true'], ['account_key', 'AAAA']], {}, /^SharedKey devstoreaccount1:/],
    ['gs://b/x', [['allow_http', 'true']], { GOOGLE_SERVICE_ACCOUNT: file('key.json', JSON.stringify(account)) }, `Bearer ${token}`],
  ];
  await Promise.all(cases.map(async ([uri, options, env, expected, session = token], i) => {
    const place = uri.replace(/x$/, `x${i}`);
    const output = await openTable(place, [...options, ['proxy_url', url]], env);
    const asked = seen.find((request) => request.url.includes(`x${i}%2F`));
    assert.ok(asked, output);
    const { authorization } = asked.headers;
    if (expected instanceof RegExp) assert.match(authorization, expected);
    else assert.strictEqual(authorization, expected);
    if (uri.startsWith('s3')) assert.strictEqual(asked.headers['x-amz-security-token'], cases[i].length > 4 ? undefined : session);
    assert.match(output, /denied/);
    for (const hidden of [secret, token, 'PRIVATE KEY']) assert.ok(!output.includes(hidden), output);
  }));
  // Only the services of this machine are reached without the proxy.
  for (const { url, proxied } of seen) assert.strictEqual(proxied, !/^\/(latest|container)/.test(url), url);
  // The token service is that of the region that was asked for.
  assert.ok(seen.some(({ headers, url }) => url === '/' && /Credential=profile\/\d+\/elsewhere\/sts/.test(headers.authorization)));
  // The service takes a refresh token once.
  assert.strictEqual(JSON.parse(fs.readFileSync(login)).refreshToken, 'next');
  assert.ok(seen.some(({ headers }) => headers['x-amz-sso_bearer_token'] === 'renewed'));
});

// Writers who asked in different regions would publish the same version.
test('the table of DynamoDB is in the region of the settings, wherever the bucket is', async (t) => {
  const seen = [];
  const server = https.createServer(tls, ({ method, headers }, response) => {
    if (method === 'POST') seen.push(`${headers.host} ${/\/\d+\/(.*?)\//.exec(headers.authorization)[1]}`);
    response.writeHead(method === 'HEAD' ? 200 : 400, { 'x-amz-bucket-region': 'us-east-1' }).end();
  });
  const proxy = http.createServer().on('connect', (request, socket) => {
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    server.emit('connection', socket);
  });
  proxy.listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  t.after(() => proxy.close());
  const options = [['proxy_url', `http://127.0.0.1:${proxy.address().port}`], ['allow_invalid_certificates', 'true']];
  for (const region of ['AWS_REGION', 'AWS_DEFAULT_REGION'])
    await openTable('s3+ddb://b/x?ddbTableName=versions', options, {
      AWS_ACCESS_KEY_ID: 'me', AWS_SECRET_ACCESS_KEY: secret, [region]: 'eu-west-1' });
  assert.deepStrictEqual(seen, Array(2).fill('dynamodb.eu-west-1.amazonaws.com eu-west-1'));
});

test('a login takes no invalid certificate, whatever the bucket may have', async (t) => {
  const seen = [];
  const server = https.createServer(tls, (request, response) => (seen.push(request.url), response.writeHead(403).end()));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => (server.closeAllConnections(), server.close()));
  const url = `https://127.0.0.1:${server.address().port}`;
  const file = path.join(temporaryDirectory(t), 'identity');
  fs.writeFileSync(file, secret);
  const invalid = ['allow_invalid_certificates', 'true'];
  const outputs = await Promise.all([
    openTable('az://b/x', [invalid, ['azure_storage_endpoint', url], ['account_name', 'a']], {
      AZURE_CLIENT_ID: 'me', AZURE_CLIENT_SECRET: secret, AZURE_TENANT_ID: 'tenant', AZURE_AUTHORITY_HOST: url }),
    openTable('s3://b/x', [invalid, ['aws_endpoint', url], ['aws_region', 'r']], {
      AWS_WEB_IDENTITY_TOKEN_FILE: file, AWS_ROLE_ARN: 'arn:role', AWS_ENDPOINT_URL_STS: url }),
  ]);
  for (const output of outputs) assert.match(output, /certificate/i);
  assert.deepStrictEqual(seen, []);
});

test('the error names the setting or the service that gives no access', async (t) => {
  const server = http.createServer((request, response) => response.writeHead(500).end());
  server.on('connect', (request, socket) => socket.end('HTTP/1.1 407 Who are you\r\n\r\n'));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  t.after(() => (server.closeAllConnections(), server.close()));
  const here = `127.0.0.1:${server.address().port}`;
  const options = [['aws_endpoint', 'https://s3.example'], ['aws_region', 'r']];
  const [typo, broken, refused] = await Promise.all([
    openTable('s3://b/x', options, { AWS_PROFILE: 'wrk', AWS_EC2_METADATA_DISABLED: 'true', HOME: '/nowhere' }),
    openTable('s3://b/x', options, { AWS_EC2_METADATA_SERVICE_ENDPOINT: `http://${here}` }),
    openTable('s3://b/x', [...options, ['proxy_url', `http://me:${secret}@${here}`]], {
      AWS_ACCESS_KEY_ID: 'me', AWS_SECRET_ACCESS_KEY: 'x' }),
  ]);
  assert.match(typo, /AWS_PROFILE/);
  assert.match(broken, /metadata service answered 500/);
  assert.match(refused, /password in proxy_url/);
  assert.ok(!refused.includes(secret));
});

test('who waits for a server that is not there learns why', async () => {
  const options = [['aws_endpoint', 'http://127.0.0.1:1'], ['allow_http', 'true'], ['client_max_retries', '1']];
  const keys = { AWS_ACCESS_KEY_ID: 'me', AWS_SECRET_ACCESS_KEY: secret, TAMBER_LOG: 'warn' };
  assert.match(await openTable('s3://b/x', options, keys), /127\.0\.0\.1.*trying again/);
});
