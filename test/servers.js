'use strict';

// Cloud stores for tests: real servers on the loopback, each behind a proxy that can misbehave.

const { spawn } = require('node:child_process');
const crypto = require('node:crypto');
const http = require('node:http');
const https = require('node:https');
const dynalite = require('dynalite');
const S3rver = require('s3rver');
const { temporaryDirectory } = require('./support.js');

// Forwards requests to a local port. `plan(request)` may ask for misfortune: a status to answer with instead, 'refuse' to
// hang up at once, 'lose' to hang up when the server has done its work, 'repeat' to send the request twice, 'halve' to
// send half of the answer as if it were all, another text to answer with it and a yes, { status, body } for other
// answers, or a promise to wait for.
// `lengths` false leaves Content-Length out. `delay` is what each request takes at least. `seen` has all of them, `most`
// how many there were at once. `connections` counts those that failed, too.
class Proxy {
  seen = [];
  plan = () => undefined;
  lengths = true;
  delay = 0;
  running = 0;
  most = 0;
  connections = 0;
  #agent = new http.Agent({ keepAlive: true });
  #writing = Promise.resolve();
  #reading = new Set();

  static async start(t, port, options = {}) {
    const proxy = new Proxy();
    Object.assign(proxy, { port, ...options });
    const handle = (request, response) => proxy.#handle(request, response);
    const server = options.tls ? https.createServer(options.tls, handle) : http.createServer(handle);
    server.on('connection', () => ++proxy.connections);
    await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
    proxy.url = `http${options.tls ? 's' : ''}://127.0.0.1:${server.address().port}`;
    t.after(() => {
      server.closeAllConnections();
      server.close();
      proxy.#agent.destroy();
    });
    return proxy;
  }

  // Forgets what it has seen, and says how many of those requests came one after the other.
  roundTrips() {
    let trips = 0, last = 0;
    for (const { begin, end } of this.seen.splice(0).sort((a, b) => a.end - b.end))
      if (begin >= last) ++trips, (last = end);
    return trips;
  }

  async #handle(request, response) {
    const seen = { method: request.method, url: request.url, headers: request.headers, begin: performance.now() };
    this.most = Math.max(this.most, ++this.running);
    try {
      const chunks = [];
      for await (const chunk of request) chunks.push(chunk);
      this.seen.push(seen);
      const misfortune = this.plan(request);
      if (this.delay) await new Promise((resolve) => setTimeout(resolve, this.delay).unref());
      if (misfortune instanceof Promise) await misfortune;
      if (misfortune === 'refuse') return void request.socket.destroy();
      if (typeof misfortune === 'number') return void response.writeHead(misfortune).end();
      if (misfortune?.status) return void response.writeHead(misfortune.status).end(misfortune.body);
      if (/^[<{]/.test(misfortune)) return void response.writeHead(200).end(misfortune);
      const once = () => this.#forward(request, Buffer.concat(chunks));
      let answer = await once();
      if (misfortune === 'repeat') answer = await once();
      if (misfortune === 'lose') return void request.socket.destroy();
      const { 'content-length': length, ...others } = answer.headers;
      response.writeHead(answer.status, this.lengths && misfortune !== 'halve' ? answer.headers : others);
      response.end(misfortune === 'halve' ? answer.body.subarray(0, length / 2) : answer.body);
    } catch {
      request.socket.destroy();
    } finally {
      seen.end = performance.now();
      --this.running;
    }
  }

  // The S3 server writes an object in several steps, and knows no puts that only create. So here nobody reads or writes
  // while somebody writes, and puts look first.
  async #forward(request, body) {
    const { 'x-goog-copy-source': source, 'x-goog-if-generation-match': generation, ...headers } = request.headers;
    if (source) headers['x-amz-copy-source'] = source;
    if (!this.simple) return this.#send(request.method, request.url, headers, body);
    if (request.method === 'GET' || request.method === 'HEAD') {
      for (let last; last !== this.#writing; ) await (last = this.#writing);
      const read = request.url.includes('&delimiter=%2F')
        ? this.#folded(request)
        : this.#send(request.method, request.url, headers, body);
      this.#reading.add(read);
      return read.finally(() => this.#reading.delete(read));
    }
    const before = this.#writing;
    const write = (async () => {
      await before;
      await Promise.allSettled(this.#reading);
      if (headers['if-none-match'] === '*' || generation === '0') {
        const there = await this.#send('HEAD', request.url, {}, '');
        if (there.status === 200) return { status: 412, headers: {}, body: '' };
      }
      return this.#send(request.method, request.url, headers, body);
    })();
    this.#writing = write.catch(() => {});
    return write;
  }

  // The S3 server forgets folders that hold nothing but folders, so they are found in the listing of all objects.
  async #folded(request) {
    const answer = await this.#send('GET', request.url.replace('&delimiter=%2F', ''), {}, '');
    const prefix = decodeURIComponent(/[?&]prefix=([^&]*)/.exec(request.url)?.[1] ?? '');
    const folders = new Set();
    const listing = `${answer.body}`.replace(/<Contents><Key>(.*?)<\/Key>.*?<\/Contents>/g, (object, key) => {
      const folder = key.slice(prefix.length).split('/', 1)[0];
      if (prefix.length + folder.length === key.length) return object;
      folders.add(`<CommonPrefixes><Prefix>${prefix}${folder}/</Prefix></CommonPrefixes>`);
      return '';
    });
    return { ...answer, headers: {}, body: listing.replace('</ListBucketResult>', `${[...folders].join('')}$&`) };
  }

  #send(method, path, headers, body) {
    return new Promise((resolve, reject) => {
      const options = { host: '127.0.0.1', port: this.port, method, path, headers, agent: this.#agent };
      const sent = http.request(options, async (answer) => {
        try {
          const chunks = [];
          for await (const chunk of answer) chunks.push(chunk);
          const { 'transfer-encoding': chunked, connection, ...kept } = answer.headers;
          resolve({ status: answer.statusCode, headers: kept, body: Buffer.concat(chunks) });
        } catch (error) {
          reject(error);
        }
      });
      sent.on('error', reject);
      sent.end(body);
    });
  }
}

// Of 127.0.0.1, signed by itself, for these tests alone.
const tls = {
  key: `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgEfJZH8wMGOZejNpR
jk/44CSqM8yFTH+VC8WtXt4gQuuhRANCAAQiyVMvLPYYzQ9Mdzx1ZNL/4RmHlX/h
aZVwefBpMO5gvomQ42chh3uefuUvp+MHOQ9M2IOc9bT0ZK3g3++10vvP
-----END PRIVATE KEY-----`,
  cert: `-----BEGIN CERTIFICATE-----
MIIBWzCCAQKgAwIBAgIBATAKBggqhkjOPQQDAjAUMRIwEAYDVQQDDAkxMjcuMC4w
LjEwIBcNMDAwMTAxMDAwMDAwWhgPMjEwMDAxMDEwMDAwMDBaMBQxEjAQBgNVBAMM
CTEyNy4wLjAuMTBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABCLJUy8s9hjND0x3
PHVk0v/hGYeVf+FplXB58Gkw7mC+iZDjZyGHe55+5S+n4wc5D0zYg5z1tPRkreDf
77XS+8+jQzBBMA8GA1UdEQQIMAaHBH8AAAEwDwYDVR0TAQH/BAUwAwEB/zAdBgNV
HQ4EFgQUn2YzVYaRyrqoPmstT6Pf1BmLqzYwCgYIKoZIzj0EAwIDRwAwRAIgXW2v
ngBis05c/GJDJiAh0xJvcHJwruKi5mwDAoZyDJYCIH/RihSZxD3YRiQIcNu5lnou
+1a6h0mGuvxOIONefP3c
-----END CERTIFICATE-----`,
};

// A bucket called "bucket", and what a connection needs to know.
async function startS3(t, settings = {}) {
  const server = new S3rver({
    address: '127.0.0.1',
    port: 0,
    silent: true,
    directory: temporaryDirectory(t),
    configureBuckets: [{ name: 'bucket' }],
  });
  const { port } = await server.run();
  t.after(() => server.close());
  const proxy = await Proxy.start(t, port, { simple: true, ...settings });
  const options = Object.entries({
    aws_access_key_id: 'S3RVER',
    aws_secret_access_key: 'S3RVER',
    aws_region: 'eu_west.1',  // no region of AWS
    aws_endpoint: proxy.url,
    allow_http: 'true',
  });
  return { proxy, options, uri: 's3://bucket/some/place', bucket: '/bucket' };
}

// The same server, spoken to as Google's is; the proxy translates.
async function startGoogle(t) {
  const { proxy } = await startS3(t);
  const key = JSON.stringify({ gcs_base_url: proxy.url, disable_oauth: true });
  return { proxy, options: [['google_service_account_key', key], ['allow_http', 'true']], uri: 'gs://bucket/some/place' };
}

// The bucket again, and a table of DynamoDB that decides between writers.
async function startManifestStore(t) {
  const s3 = await startS3(t);
  const server = dynalite({ createTableMs: 0 });
  await new Promise((resolve) => server.listen(0, '127.0.0.1', resolve));
  t.after(() => server.close());
  const manifestStore = await Proxy.start(t, server.address().port);
  const name = `versions-${++tables}`;
  const attributes = [['base_uri', 'S', 'HASH'], ['version', 'N', 'RANGE']];
  const ask = async (action, body) => {
    const answer = await fetch(manifestStore.url, {
      method: 'POST',
      headers: {
        'content-type': 'application/x-amz-json-1.0',
        'x-amz-target': `DynamoDB_20120810.${action}`,
        'x-amz-date': '20260101T000000Z',
        authorization: 'AWS4-HMAC-SHA256 Credential=x/20260101/x/dynamodb/aws4_request, SignedHeaders=host, Signature=x',
      },
      body: JSON.stringify({ TableName: name, ...body }),
    });
    if (!answer.ok) throw new Error(`no table: ${answer.status} ${await answer.text()}`);
    return answer.json();
  };
  await ask('CreateTable', {
    AttributeDefinitions: attributes.map(([AttributeName, AttributeType]) => ({ AttributeName, AttributeType })),
    KeySchema: attributes.map(([AttributeName, , KeyType]) => ({ AttributeName, KeyType })),
    BillingMode: 'PAY_PER_REQUEST',
  });
  while ((await ask('DescribeTable')).Table.TableStatus !== 'ACTIVE');
  const options = [...s3.options, ['dynamodb_endpoint', manifestStore.url]];
  return { ...s3, manifestStore, options, uri: `s3+ddb://bucket/some/place?ddbTableName=${name}` };
}
let tables = 0;  // a process checks a table of one name once

// A container called "bucket" of the one account that the server has. Its key is in the server's manual.
async function startAzure(t) {
  const account = 'devstoreaccount1';
  const key = 'Eby8vdM02xNOcqFlqUwJPLlmEtlCDXJ1OUzFT50uSRZ6IFsuFq2UVErCz4I6tq/K1SZFPTOtr/KBHBeksoGMGw==';
  const script = require.resolve('azurite/dist/src/blob/main.js');
  const folder = temporaryDirectory(t);
  const settings = ['--blobPort', '0', '--blobHost', '127.0.0.1', '--silent', '--skipApiVersionCheck'];
  const child = spawn(process.execPath, [script, ...settings, '--inMemoryPersistence', '--extentMemoryLimit', '256', '--disableTelemetry'], { cwd: folder });
  t.after(() => child.kill());
  const port = await new Promise((resolve, reject) => {
    let output = '';
    child.stdout.on('data', (data) => {
      output += data;
      const found = /listen\w* (?:at|on) http:\/\/127\.0\.0\.1:(\d+)/i.exec(output);
      if (found) resolve(Number(found[1]));
    });
    child.on('exit', () => reject(new Error(`azurite ended: ${output}`)));
  });
  const proxy = await Proxy.start(t, port);
  const options = Object.entries({
    azure_storage_account_name: account,
    azure_storage_account_key: key,
    azure_storage_endpoint: `${proxy.url}/${account}`,
    allow_http: 'true',
  });
  await makeContainer(`${proxy.url}/${account}/bucket?restype=container`, account, key);
  return { proxy, options, uri: 'az://bucket/some/place', bucket: `/${account}/bucket`, key };
}

async function makeContainer(url, account, key) {
  const date = new Date().toUTCString();
  const text = `PUT\n\n\n\n\n\n\n\n\n\n\n\nx-ms-date:${date}\nx-ms-version:2021-12-02\n/${account}/${account}/bucket\nrestype:container`;
  const signature = crypto.createHmac('sha256', Buffer.from(key, 'base64')).update(text).digest('base64');
  const headers = { 'x-ms-date': date, 'x-ms-version': '2021-12-02', authorization: `SharedKey ${account}:${signature}` };
  const made = await fetch(url, { method: 'PUT', headers });
  if (!made.ok) throw new Error(`no container: ${made.status} ${await made.text()}`);
}

module.exports = { startAzure, startGoogle, startManifestStore, startS3, tls };
